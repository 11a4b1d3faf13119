/*
 * Draws one row of the sidebar and the small pieces that go with it, and holds the class strings
 * that the group titles and the title bar share. A row is a box named `group/row` around a main
 * button, an optional expander, a status and actions; the pieces inside react to hover and focus
 * of that box through its name. In the rail a row shrinks to its icon, and its label moves into
 * the button's title and accessible name.
 */
import { ChevronRight } from 'lucide-react'
import type { HTMLAttributes, ReactNode } from 'react'
import { cn } from '../cn'
import { useSidebarRail } from './rail'

// Sizes are variables, so that a container can restyle all of its rows at once.
const ROW_H = 'var(--sidebar-row-h, 30px)'
const ROW_PAD = 'var(--sidebar-row-pad, 0.5rem)'
const DEEPEST = 8
/**
 * Each level adds 0.75rem to the row's padding: depth 2 gives 1.5rem more, and depth 8, the
 * deepest, 6rem. A depth of 9, -1 or 1.5 yields undefined, and then no inline offset is set at
 * all.
 */
const indent = (depth: number) =>
  Number.isInteger(depth) && depth >= 0 && depth <= DEEPEST
    ? `calc(${ROW_PAD} + ${depth * 0.75}rem)`
    : undefined

/**
 * `group/row` must stay, as the chevron, the actions and the expander look for hover and focus
 * under that name. `relative` makes the box the frame for the expander and for the focus ring,
 * both placed absolutely.
 */
export const ROW_BOX =
  'group/row relative flex shrink-0 items-center h-(--sidebar-row-h,30px) my-(--sidebar-row-gap,0px) ' +
  'rounded-(--sidebar-row-radius,6px) scroll-my-(--sidebar-row-h,30px)'

/**
 * The `data-[state=open]` classes keep a button lit while what it opened is still there, even
 * after the pointer has left.
 */
export const SIDEBAR_ROW_ICON_BUTTON_CLASS =
  'flex size-6 shrink-0 items-center justify-center rounded text-muted-foreground transition-colors ' +
  'hover:bg-foreground/8 hover:text-foreground data-[state=open]:bg-foreground/8 data-[state=open]:text-foreground'

export const ICON_BUTTON = cn(
  SIDEBAR_ROW_ICON_BUTTON_CLASS,
  'outline-none focus-visible:ring-2 focus-visible:ring-ring/60 [&_svg]:size-3.5',
)

/** Whatever acts on a row takes no room until somebody is there to use it. */
export const ActionsBox = ({ children }: { children: ReactNode }) => (
  <div
    className={cn(
      'flex w-0 shrink-0 items-center overflow-hidden opacity-0 [&_button]:ring-inset', // a ring outside would be cut off
      'group-hover/row:w-auto group-hover/row:pr-1 group-hover/row:opacity-100',
      'group-has-focus-visible/row:w-auto group-has-focus-visible/row:pr-1 group-has-focus-visible/row:opacity-100',
      'has-data-[state=open]:w-auto has-data-[state=open]:pr-1 has-data-[state=open]:opacity-100',
      'has-data-notice:w-auto has-data-notice:pr-1 has-data-notice:opacity-100',
    )}
  >
    {children}
  </div>
)

/**
 * `active` repeats its background for hover and for an open menu; otherwise the weaker 5% tint of
 * those states would take the place of its 9%.
 */
export const sidebarRowClass = ({ active = false, containsActive = false } = {}) =>
  cn(
    ROW_BOX,
    'text-foreground/70 transition-colors duration-(--t-press) hover:bg-foreground/5 has-data-[state=open]:bg-foreground/5',
    containsActive && 'bg-foreground/6 text-foreground',
    active && 'bg-foreground/9 text-foreground hover:bg-foreground/9 has-data-[state=open]:bg-foreground/9',
  )

/**
 * A press on the main button also bubbles to the box, but the box acts only when it is itself the
 * target, so `onClick` runs once. For the same reason presses on the expander or the actions do
 * not count as presses on the row.
 */
export function SidebarRow(props: {
  label: string
  icon?: ReactNode
  active?: boolean
  /** The page shown lies inside, hidden. */
  containsActive?: boolean
  strong?: boolean
  depth?: number
  /**
   * Gives way to the label in the rail, where the label is not written out.
   */
  tip?: string
  onClick?: () => void
  /**
   * The caller keeps `open` and changes it in `onToggle`; the row draws what it is given.
   */
  expander?: { label: string; open: boolean; onToggle: () => void }
  /** Small marks after the label. */
  children?: ReactNode
  /** A short text at the row's end, such as a percentage. */
  status?: ReactNode
  /**
   * Left out in the rail, like the status and the marks after the label.
   */
  actions?: ReactNode
  uiId?: string
  /**
   * Spread after the row's own props, so a `className` or `onClick` in here replaces the row's
   * instead of adding to it.
   */
  attributes?: HTMLAttributes<HTMLDivElement> & { 'data-flip'?: string }
  className?: string
}) {
  const { label, icon, active = false, containsActive, strong, depth = 0, tip, onClick, uiId } = props
  const rail = useSidebarRail()
  // Dropping it here also keeps the icon visible on hover in the rail, since the icon makes way
  // only for an expander. Elsewhere the expander lies right over the icon: both have the same box
  // size, and its `left` equals the button's padding, so the two must use the same
  // `indent(depth)`.
  const expander = rail ? undefined : props.expander

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside does the same
    // biome-ignore lint/a11y/useKeyWithClickEvents: the button inside does the same
    <div
      data-sidebar-row=""
      data-ui-id={uiId}
      // A press beside the button, or one of a script on the row itself, means the row too.
      onClick={event => event.target === event.currentTarget && onClick?.()}
      className={cn(sidebarRowClass({ active, containsActive }), rail && 'justify-center', props.className)}
      {...props.attributes}
    >
      <button
        type="button"
        aria-current={active ? 'page' : undefined}
        aria-label={rail ? label : undefined}
        title={rail ? label : tip}
        onClick={onClick}
        style={rail ? undefined : { paddingLeft: indent(depth) }}
        className={cn(
          'flex h-full min-w-0 flex-1 items-center gap-(--sidebar-icon-gap,0.375rem) text-left outline-none',
          'focus-visible:after:pointer-events-none focus-visible:after:absolute focus-visible:after:inset-0',
          'focus-visible:after:rounded-(--sidebar-row-radius,6px) focus-visible:after:ring-2 focus-visible:after:ring-ring/60 focus-visible:after:ring-inset',
          rail ? 'justify-center' : 'pr-1.5',
        )}
      >
        {icon && (
          <span
            className={cn(
              'flex size-(--sidebar-icon-box,22px) shrink-0 items-center justify-center text-foreground/50',
              '[&>img]:size-(--sidebar-icon,1rem) [&>svg]:size-(--sidebar-icon,1rem)',
              '[&>span]:text-[calc(var(--sidebar-icon,1rem)-1px)]',
              active && 'text-foreground/80',
              expander && 'group-hover/row:invisible group-has-focus-visible/row:invisible',
            )}
          >
            {icon}
          </span>
        )}
        {!rail && (
          <>
            <span className={cn('truncate', strong && 'font-semibold text-foreground')}>{label}</span>
            {props.children}
          </>
        )}
      </button>
      {expander && (
        <button
          type="button"
          aria-label={expander.label}
          title={expander.label}
          aria-expanded={expander.open}
          data-ui-id={uiId && `${uiId}-toggle`}
          onClick={expander.onToggle}
          style={{ left: indent(depth) }}
          className={cn(
            ICON_BUTTON,
            '-translate-y-1/2 absolute top-1/2 size-(--sidebar-icon-box,22px) opacity-0',
            'focus-visible:opacity-100 group-hover/row:opacity-100',
          )}
        >
          <Chevron open={expander.open} />
        </button>
      )}
      {!rail && props.status !== undefined && (
        <span className="shrink-0 pr-2 text-muted-foreground text-xs tabular-nums">{props.status}</span>
      )}
      {!rail && props.actions && <ActionsBox>{props.actions}</ActionsBox>}
    </div>
  )
}

/**
 * Points right when closed and down when open. It is hidden from assistive technology, so the
 * button around it has to carry the label and `aria-expanded`.
 */
export const Chevron = ({ open, className }: { open: boolean; className?: string }) => (
  <ChevronRight
    aria-hidden
    className={cn('size-3.5 shrink-0 transition-transform duration-150', open && 'rotate-90', className)}
  />
)

/**
 * No tone counts as `amber`; any other text gives the muted look.
 */
export const SidebarBadge = (props: { children: ReactNode; tone?: string; className?: string }) => (
  <span
    className={cn(
      'shrink-0 rounded px-1.5 text-[11px] leading-4',
      (props.tone ?? 'amber') === 'amber'
        ? 'bg-warning/14 text-warning'
        : 'bg-foreground/8 text-muted-foreground',
      props.className,
    )}
  >
    {props.children}
  </span>
)

/** A small line among the rows, indented like a row's label. */
export const SidebarNote = (props: { children: ReactNode; title?: string; className?: string }) => (
  <p
    title={props.title}
    className={cn('truncate py-1 pr-2 text-muted-foreground text-xs', props.className)}
    style={{ paddingLeft: ROW_PAD, minHeight: `calc(${ROW_H} - 6px)` }}
  >
    {props.children}
  </p>
)
