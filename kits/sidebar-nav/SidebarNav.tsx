// The sidebar's title bar and its scrolling column.
import { PanelLeftClose } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../cn'
import { RailContext } from './rail'
import { ICON_BUTTON } from './SidebarRow'

/**
 * In the rail the brand, the children and the close button all go, but the empty strip stays, so
 * its height and its drag class are kept.
 */
export function SidebarTitleBar(props: {
  brand: ReactNode
  collapse?: { label: string; onClick: () => void }
  /** The Mac's window buttons lie over the start of the strip. */
  trafficLights?: boolean
  /**
   * A value given here replaces `app-drag` instead of joining it.
   */
  dragClassName?: string
  /**
   * Has to be passed here: the bar does not read RailContext, which SidebarNav sets for its own
   * content alone.
   */
  rail?: boolean
  className?: string
  children?: ReactNode
}) {
  const { brand, collapse, trafficLights, dragClassName = 'app-drag', rail, className, children } = props
  return (
    <div
      data-ui-id="sidebar-titlebar"
      className={cn(
        '@container/titlebar flex h-11 shrink-0 items-center gap-2 pr-2',
        trafficLights ? 'pl-[84px]' : 'pl-3',
        rail && 'p-0',
        dragClassName,
        className,
      )}
    >
      {!rail && (
        <>
          <div className="flex min-w-0 flex-1 items-center gap-2 font-semibold text-[14px] @max-[132px]/titlebar:[&>:not(:first-child)]:hidden">
            {brand}
          </div>
          {children}
          {collapse && (
            <button
              type="button"
              data-ui-id="sidebar-close"
              aria-label={collapse.label}
              title={collapse.label}
              onClick={collapse.onClick}
              className={cn(ICON_BUTTON, 'app-no-drag size-6.5 [&_svg]:size-4')}
            >
              <PanelLeftClose />
            </button>
          )}
        </>
      )}
    </div>
  )
}

/**
 * Groups and rows inside learn of the rail through the context, so nobody has to pass it down to
 * them; without a SidebarNav around them they draw in full. The children arrive in `rest` with the
 * other attributes of the div.
 */
export const SidebarNav = ({
  rail = false,
  className,
  ...rest
}: ComponentProps<'div'> & { rail?: boolean }) => (
  <RailContext value={rail}>
    <div
      className={cn(
        'flex min-h-0 flex-1 flex-col overflow-y-auto overflow-x-hidden px-2 pb-3',
        rail && 'px-1.5',
        className,
      )}
      {...rest}
    />
  </RailContext>
)
