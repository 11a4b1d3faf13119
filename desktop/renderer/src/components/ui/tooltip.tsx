/*
 * Gives Radix's tooltip parts the look of the app. Radix decides when to open, and the content is
 * drawn through a portal, so a parent with hidden overflow does not cut it off.
 */
import { Tooltip as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from '../../../../../kits/cn'

/**
 * Tooltips open without a wait unless the caller passes another delay.
 */
export const TooltipProvider = (props: ComponentProps<typeof Primitive.Provider>) => (
  <Primitive.Provider data-slot="tooltip-provider" delayDuration={0} {...props} />
)
export const Tooltip = (props: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root data-slot="tooltip" {...props} />
)
export const TooltipTrigger = (props: ComponentProps<typeof Primitive.Trigger>) => (
  <Primitive.Trigger data-slot="tooltip-trigger" {...props} />
)

/**
 * The arrow is a square turned by 45 degrees and pulled up by half its height, so one corner
 * sticks out of the panel in the same colour.
 */
export const TooltipContent = ({
  className,
  sideOffset = 0,
  children,
  ...rest
}: ComponentProps<typeof Primitive.Content>) => (
  <Primitive.Portal>
    <Primitive.Content
      data-slot="tooltip-content"
      sideOffset={sideOffset}
      className={cn(
        'panel-beside z-50 w-fit text-balance rounded-md bg-foreground px-2.5 py-1.5 text-background text-xs',
        className,
      )}
      {...rest}
    >
      {children}
      <Primitive.Arrow asChild>
        <span className="block size-2.5 -translate-y-1/2 rotate-45 rounded-[2px] bg-foreground" />
      </Primitive.Arrow>
    </Primitive.Content>
  </Primitive.Portal>
)
