// The column beside every page in which the member talks with the agent.
import { MessagesSquare } from 'lucide-react'
import { type ColumnSize, ResizableSidebar } from '../../../../kits/sidebar/ResizableSidebar'
import { OnItsWay } from '../components/OnItsWay'
import { useStrings } from '../words/useStrings'

export const Chat = ({ size }: { size: ColumnSize }) => {
  const t = useStrings()
  return (
    <ResizableSidebar
      side="right"
      size={size}
      resizeLabel={t.resizeChat}
      resizeUiId="chat-resize"
      dividerClassName="app-no-drag"
      className="bg-background"
    >
      <OnItsWay title={t.chat} icon={MessagesSquare} />
    </ResizableSidebar>
  )
}
