// The column beside every page in which the member talks with the agent about what is open.
import type { ColumnSize } from '../../../../kits/sidebar/ResizableSidebar'
import { ChatColumn } from '../chat/ChatColumn'
import { EraseOption, IdeaOptions } from '../chat/offers'
import { useStrings } from '../words/useStrings'
import { ChatThread } from './ChatThread'
import { useScope } from './useScope'

export function Chat({ size }: { size: ColumnSize }) {
  const t = useStrings()
  return (
    <ChatColumn size={size}>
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
    </ChatColumn>
  )
}
