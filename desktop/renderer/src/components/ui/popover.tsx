import { Popover as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from '../../../../../kits/cn'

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
      className={cn(
        'panel-beside z-50 w-72 rounded-lg border bg-popover p-4 text-popover-foreground shadow-panel outline-none',
        className,
      )}
      {...rest}
    />
  </Primitive.Portal>
)
