/*
 * Draws a group of sidebar rows under a title, and also offers the title line by itself. The fold
 * belongs to the caller: the group reads it to show or hide its rows and hands it on to the title,
 * whose button calls back to change it. In the rail the title is left out and the rows are drawn
 * even when the fold says folded, since no toggle is there to bring them back.
 */
import type { HTMLAttributes, MouseEvent, ReactNode } from 'react'
import { cn } from '../cn'
import { useSidebarRail } from './rail'
import { ActionsBox, Chevron, ICON_BUTTON, ROW_BOX } from './SidebarRow'

export type SidebarFold = {
  folded: boolean
  onToggle: () => void
  /** What a press does: show the group while it is folded, hide it while it is open. */
  label: string
}

/** Every group but the first starts with a thin rule. */
export const SIDEBAR_GROUP_CLASS = 'not-first:mt-2 not-first:border-t not-first:pt-2'

type TitleProps = {
  title?: string
  fold?: SidebarFold
  onOpen?: (event: MouseEvent) => void
  selected?: boolean
  actions?: ReactNode
  /**
   * SidebarGroup passes this on only while it is folded, as open rows can show the active one
   * themselves; SidebarGroupTitle marks itself whenever it is set.
   */
  containsActive?: boolean
  uiId?: string
}

export function SidebarGroup(
  props: TitleProps & {
    /** What assistive technology calls the group, when it has no title. */
    label?: string
    divider?: boolean
    className?: string
    children?: ReactNode
  },
) {
  // What stays in `rest` goes to the title: `onOpen`, `selected` and `actions`. The ids are
  // derived step by step: `one` on the section gives `one-title`, and that gives
  // `one-title-toggle`.
  const {
    title,
    label = title,
    fold,
    containsActive = false,
    uiId,
    divider,
    className,
    children,
    ...rest
  } = props
  const rail = useSidebarRail()
  const folded = !rail && fold?.folded === true
  return (
    <section data-ui-id={uiId} className={className}>
      {divider && <SidebarDivider />}
      {title && !rail && (
        <SidebarGroupTitle
          title={title}
          fold={fold}
          containsActive={containsActive && folded}
          uiId={uiId && `${uiId}-title`}
          {...rest}
        />
      )}
      {!folded && (
        <nav aria-label={label} className="flex flex-col">
          {children}
        </nav>
      )}
    </section>
  )
}

export function SidebarGroupTitle(
  props: TitleProps & {
    openTip?: string
    openUiId?: string
    toggleUiId?: string
    attributes?: HTMLAttributes<HTMLDivElement> & { 'data-flip'?: string }
    className?: string
  },
) {
  const { title, fold, onOpen, selected = false, actions, containsActive = false, uiId } = props
  const toggleUiId = props.toggleUiId ?? (uiId && `${uiId}-toggle`)
  const open = !fold?.folded
  // A folded title keeps its chevron in sight; an open one shows it while the row is hovered or
  // holds visible focus.
  const chevron = fold && (
    <Chevron
      open={open}
      className={cn(open && 'opacity-0 group-hover/row:opacity-100 group-has-focus-visible/row:opacity-100')}
    />
  )
  const titleClass = cn(
    'flex h-full min-w-0 flex-1 items-center gap-1 rounded-[inherit] pl-(--sidebar-row-pad,0.5rem) text-left outline-none',
    'focus-visible:ring-2 focus-visible:ring-ring/60',
  )

  // With a fold and no `onOpen` the whole title is the toggle. Otherwise the title is a button
  // that opens, disabled without `onOpen`, and a fold gets a small button of its own beside it.
  return (
    <div
      data-sidebar-row=""
      data-ui-id={uiId}
      className={cn(
        ROW_BOX,
        'font-medium text-muted-foreground text-xs transition-colors duration-(--t-press)',
        (fold || onOpen) && 'hover:bg-foreground/5 hover:text-foreground',
        containsActive && 'bg-foreground/6',
        selected && 'bg-foreground/9 text-foreground',
        props.className,
      )}
      {...props.attributes}
    >
      {fold && !onOpen ? (
        <button
          type="button"
          aria-expanded={open}
          title={fold.label}
          data-ui-id={toggleUiId}
          onClick={fold.onToggle}
          className={titleClass}
        >
          <span className="truncate">{title}</span>
          {chevron}
        </button>
      ) : (
        <>
          <button
            type="button"
            disabled={!onOpen}
            aria-current={selected ? 'page' : undefined}
            title={props.openTip}
            data-ui-id={props.openUiId}
            onClick={onOpen}
            onAuxClick={event => {
              // Other buttons than the middle one (1) raise this event too, such as the right one.
              // The default is prevented so that the browser does not add its own middle-click
              // action.
              if (event.button !== 1 || !onOpen) return
              event.preventDefault()
              onOpen(event)
            }}
            className={titleClass}
          >
            <span className="truncate">{title}</span>
          </button>
          {fold && (
            <button
              type="button"
              aria-expanded={open}
              aria-label={fold.label}
              data-ui-id={toggleUiId}
              onClick={fold.onToggle}
              className={ICON_BUTTON}
            >
              {chevron}
            </button>
          )}
        </>
      )}
      {actions && <ActionsBox>{actions}</ActionsBox>}
    </div>
  )
}

export const SidebarDivider = ({ className }: { className?: string }) => (
  <hr className={cn('mx-1 my-2 border-t', className)} />
)
