import type { ReactNode } from 'react'
import { type ColumnSize, ResizableSidebar } from '../../../../kits/sidebar/ResizableSidebar'
import { useStrings } from '../words/useStrings'

/** The column beside every page, for the talk with the agent and for what stands in its place. */
export function ChatColumn({ size, children }: { size: ColumnSize; children: ReactNode }) {
  return (
    <ResizableSidebar
      side="right"
      size={size}
      resizeLabel={useStrings().resizeChat}
      resizeUiId="chat-resize"
      dividerClassName="app-no-drag"
      data-layout="chat"
      data-ui-id="chat"
      className="flex flex-col bg-background"
    >
      {children}
    </ResizableSidebar>
  )
}
