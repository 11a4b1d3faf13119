// The layout of the project screens: what is looked at, with its details beside it. In a narrow window the details
// follow underneath, all of it scrolls, and only the actions stay in sight.
import type { ReactNode } from 'react'
import { BAR_ROOM } from '../../player/filmLayout'

/** How high panes get. A maximized one has the room of the cards and of a picture's toolbar, too. */
export const TALLEST_PANE = `calc(var(--player-height) - ${BAR_ROOM}px)`

export const StageAndPanel = (props: { stage: ReactNode; panel: ReactNode; footer?: ReactNode }) => (
  <div className="@container flex min-h-0 min-w-0 flex-1 flex-col">
    <div
      className={
        'flex min-h-0 flex-1 flex-col overflow-y-auto @min-[520px]:grid @min-[520px]:overflow-hidden ' +
        '@min-[520px]:grid-cols-[minmax(0,1fr)_clamp(256px,34%,360px)]'
      }
    >
      <div
        data-ui-id="stage"
        className={
          'min-w-0 shrink-0 p-4 [--player-height:58vh] @min-[520px]:min-h-0 @min-[520px]:overflow-y-auto ' +
          'has-[[data-maximized]]:[--player-height:max(58vh,100vh-190px)] ' +
          'has-[[data-maximized]]:[&_[data-ui-id=effects]]:hidden has-[[data-maximized]]:[&_[data-ui-id=pic-bar]]:hidden'
        }
      >
        {props.stage}
      </div>
      <div className="contents @min-[520px]:flex @min-[520px]:min-h-0 @min-[520px]:flex-col @min-[520px]:border-l">
        <div
          data-ui-id="panel"
          className={
            'grow shrink-0 border-t @min-[520px]:min-h-0 @min-[520px]:flex-1 @min-[520px]:overflow-y-auto ' +
            '@min-[520px]:border-t-0'
          }
        >
          {props.panel}
        </div>
        {props.footer}
      </div>
    </div>
  </div>
)

export const PanelFooter = ({ uiId, children }: { uiId: string; children: ReactNode }) => (
  <div
    data-ui-id={uiId}
    className="sticky bottom-0 z-10 flex shrink-0 flex-col gap-3 border-t bg-background p-4"
  >
    {children}
  </div>
)
