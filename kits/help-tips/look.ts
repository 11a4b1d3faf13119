// What the parts of the guides look like in common.

export const FOCUS = 'outline-none focus-visible:ring-2 focus-visible:ring-ring/60'
/**
 * An open trigger carries `data-state=open` and looks as it does under the pointer, so it stays
 * lit while its menu is open.
 */
export const ICON_BUTTON =
  'flex size-6.5 shrink-0 items-center justify-center rounded-md text-muted-foreground transition-colors ' +
  'hover:bg-foreground/7 hover:text-foreground data-[state=open]:bg-foreground/7 data-[state=open]:text-foreground ' +
  `[&_svg]:size-4 ${FOCUS}`
export const OUTLINE_BUTTON =
  'inline-flex min-h-6 items-center gap-1.5 rounded border bg-card px-2 text-left text-xs shadow-xs transition-colors ' +
  `hover:bg-accent dark:border-input/70 ${FOCUS}`
/**
 * Radix supplies the height that is left in the window; a longer menu scrolls inside it.
 */
export const MENU =
  'panel-beside z-50 max-h-(--radix-dropdown-menu-content-available-height) min-w-32 overflow-y-auto rounded-lg border ' +
  'bg-popover p-1 text-popover-foreground shadow-panel outline-none'
/**
 * Radix focuses the item under the pointer, so the focus style serves mouse and keys alike.
 */
export const MENU_ITEM =
  'flex select-none items-center gap-2 rounded-md px-2 py-1.5 text-sm outline-none focus:bg-accent ' +
  '[&_svg]:size-4 [&_svg]:shrink-0 [&_svg]:text-muted-foreground'
