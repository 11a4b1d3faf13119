// The column beside every page in which the member talks with the agent about what is open.
import { type ColumnSize, ResizableSidebar } from '../../../../kits/sidebar/ResizableSidebar'
import { EraseOption, IdeaOptions } from '../chat/offers'
import { useStrings } from '../words/useStrings'
import { ChatThread } from './ChatThread'
import { useScope } from './useScope'

export function Chat({ size }: { size: ColumnSize }) {
  const t = useStrings()
  return (
    <ResizableSidebar
      side="right"
      size={size}
      resizeLabel={t.resizeChat}
      resizeUiId="chat-resize"
      dividerClassName="app-no-drag"
      data-layout="chat"
      data-ui-id="chat"
      className="flex flex-col bg-background"
    >
      <ChatThread
        scope={useScope()}
        title={t.chat}
        options={
          <>
            <EraseOption />
            <IdeaOptions />
          </>
        }
      />
    </ResizableSidebar>
  )
}
