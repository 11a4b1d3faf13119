import { Popover as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from '../../../../../kits/cn'

export const Popover = (props: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root data-slot="popover" {...props} />
)
export const PopoverTrigger = (props: ComponentProps<typeof Primitive.Trigger>) => (
  <Primitive.Trigger data-slot="popover-trigger" {...props} />
)

/** For lists: never longer than the room beside the button, or the window would cut them off. */
export const LIST_HEIGHT = 'max-h-[min(24rem,var(--radix-popover-content-available-height))]'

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
      {...rest}
    />
  </Primitive.Portal>
)
