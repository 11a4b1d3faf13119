/*
 * Gives the parts of Radix's dropdown menu the look of the app and a data-slot mark each. Radix
 * holds the open state and moves the focus; these wrappers pass props on to it. Props are spread
 * after the defaults, so a caller's value wins, while className is taken out first and merged with
 * the classes here. The content brings its own portal, so callers nest it directly in
 * DropdownMenu.
 */
import { DropdownMenu as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from '../../../../../kits/cn'
import { keepKeyboard } from '../../../../../kits/freeKeyboard'

export const DropdownMenu = (props: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root data-slot="dropdown-menu" {...props} />
)
export const DropdownMenuTrigger = (props: ComponentProps<typeof Primitive.Trigger>) => (
  <Primitive.Trigger data-slot="dropdown-menu-trigger" {...props} />
)
const DropdownMenuPortal = (props: ComponentProps<typeof Primitive.Portal>) => (
  <Primitive.Portal data-slot="dropdown-menu-portal" {...props} />
)

/**
 * Radix measures the room left in the window and hands it over as a CSS variable; a menu longer
 * than that scrolls instead of running off the edge.
 */
export const DropdownMenuContent = ({
  className,
  sideOffset = 4,
  onCloseAutoFocus,
  ...rest
}: ComponentProps<typeof Primitive.Content>) => (
  <DropdownMenuPortal>
    <Primitive.Content
      data-slot="dropdown-menu-content"
      sideOffset={sideOffset}
      className={cn(
        'panel-beside z-50 max-h-(--radix-dropdown-menu-content-available-height) min-w-32 overflow-y-auto',
        'overflow-x-hidden rounded-lg border bg-popover p-1 text-popover-foreground shadow-panel outline-none',
        className,
      )}
      onCloseAutoFocus={event => {
        // Taken out of the rest, because the spread below would otherwise replace this handler and
        // keepKeyboard would not run. The caller goes first, so keepKeyboard gets the event with
        // whatever the caller did to it, such as preventDefault in PointerMenu.
        onCloseAutoFocus?.(event)
        keepKeyboard(event)
      }}
      {...rest}
    />
  </DropdownMenuPortal>
)

/**
 * Shared by plain and radio items. An icon gets the default size or colour unless its own class
 * names one with 'size-' or 'text-'.
 */
const ITEM =
  'relative flex select-none items-center gap-2 rounded-md px-2 py-1.5 text-sm outline-none focus:bg-accent ' +
  'data-disabled:pointer-events-none data-disabled:opacity-50 ' +
  "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-4 " +
  "[&_svg:not([class*='text-'])]:text-muted-foreground"

type ItemLook = { inset?: boolean; variant?: 'default' | 'destructive' }

/**
 * The icon colour of a destructive item needs its exclamation mark: the muted colour in ITEM has
 * the more specific selector and would win without it.
 */
export const DropdownMenuItem = ({
  className,
  inset,
  variant = 'default',
  ...rest
}: ComponentProps<typeof Primitive.Item> & ItemLook) => (
  <Primitive.Item
    data-slot="dropdown-menu-item"
    data-inset={inset}
    data-variant={variant}
    className={cn(
      ITEM,
      inset && 'pl-8',
      variant === 'destructive' && 'text-failure focus:bg-destructive/10 [&_svg]:text-failure!',
      className,
    )}
    {...rest}
  />
)

export const DropdownMenuRadioGroup = (props: ComponentProps<typeof Primitive.RadioGroup>) => (
  <Primitive.RadioGroup data-slot="dropdown-menu-radio-group" {...props} />
)

/**
 * The dot's box begins at 0.5rem and is 0.875rem wide, so it ends at 1.375rem, within the 2rem
 * that pl-8 keeps free. Radix draws the indicator for the chosen item alone.
 */
export const DropdownMenuRadioItem = ({
  className,
  children,
  ...rest
}: ComponentProps<typeof Primitive.RadioItem>) => (
  <Primitive.RadioItem data-slot="dropdown-menu-radio-item" className={cn(ITEM, 'pl-8', className)} {...rest}>
    <span className="absolute left-2 flex size-3.5 items-center justify-center">
      <Primitive.ItemIndicator>
        <span className="block size-2 rounded-full bg-foreground" />
      </Primitive.ItemIndicator>
    </span>
    {children}
  </Primitive.RadioItem>
)

export const DropdownMenuLabel = ({
  className,
  inset,
  ...rest
}: ComponentProps<typeof Primitive.Label> & { inset?: boolean }) => (
  <Primitive.Label
    data-slot="dropdown-menu-label"
    data-inset={inset}
    className={cn('px-2 py-1.5 font-medium text-sm', inset && 'pl-8', className)}
    {...rest}
  />
)

/**
 * The negative margin takes back the content's p-1, so the line runs from edge to edge.
 */
export const DropdownMenuSeparator = ({ className, ...rest }: ComponentProps<typeof Primitive.Separator>) => (
  <Primitive.Separator
    data-slot="dropdown-menu-separator"
    className={cn('-mx-1 my-1 h-px bg-border', className)}
    {...rest}
  />
)
