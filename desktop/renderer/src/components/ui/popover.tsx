import { Popover as Primitive } from 'radix-ui'
import type { ComponentProps, KeyboardEvent } from 'react'
import { cn } from '../../../../../kits/cn'
import { keepKeyboard } from '../../../../../kits/freeKeyboard'

export const Popover = (props: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root data-slot="popover" {...props} />
)
export const PopoverTrigger = (props: ComponentProps<typeof Primitive.Trigger>) => (
  <Primitive.Trigger data-slot="popover-trigger" {...props} />
)

export const PopoverContent = ({
  className,
  align = 'center',
  sideOffset = 4,
  ...rest
}: ComponentProps<typeof Primitive.Content>) => (
  <Primitive.Portal>
    <Primitive.Content
      data-slot="popover-content"
      align={align}
      sideOffset={sideOffset}
      collisionPadding={8}
      className={cn(
        'panel-beside z-50 w-72 rounded-lg border bg-popover p-4 text-popover-foreground shadow-panel outline-none',
        className,
      )}
      onCloseAutoFocus={keepKeyboard}
      {...rest}
    />
  </Primitive.Portal>
)

/** A list of buttons, perhaps with a search field above them. It opens on the pressed one, and arrow keys go on from it. */
export const PopoverList = ({ className, ...rest }: ComponentProps<typeof PopoverContent>) => (
  <PopoverContent
    align="start"
    onOpenAutoFocus={event => {
      const list = event.currentTarget as HTMLElement
      const pressed = list.querySelector<HTMLElement>('input, [aria-pressed=true]')
      if (!pressed) return
      event.preventDefault()
      pressed.focus()
      // The list gets its height only now, which may cut off what it just showed.
      requestAnimationFrame(() => pressed.scrollIntoView({ block: 'nearest' }))
    }}
    onKeyDown={stepThrough}
    // Never longer than the room beside its button, or the window would cut it off.
    className={cn(
      'max-h-[min(24rem,var(--radix-popover-content-available-height))] overflow-y-auto p-1.5',
      className,
    )}
    {...rest}
  />
)

function stepThrough(event: KeyboardEvent<HTMLElement>) {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step || event.nativeEvent.isComposing) return
  event.preventDefault()
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, button')]
  stops[stops.indexOf(document.activeElement as HTMLElement) + step]?.focus()
}
