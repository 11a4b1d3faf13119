/*
 * Dresses Radix's switch in two sizes. Radix keeps the checked state and writes it as data-state
 * on track and thumb, and the classes take colour and position from that.
 */
import { Switch as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from '../../../../../kits/cn'

/**
 * Change both parts together. At 16px to the rem, the default track has 30px inside its borders,
 * and the thumb moves 16 - 2 = 14px, so it ends at 30px; the small one ends at 10 + 12 = 22px.
 */
const SIZES = {
  default: { track: 'h-[1.15rem] w-8', thumb: 'size-4' },
  sm: { track: 'h-3.5 w-6', thumb: 'size-3' },
}

export const Switch = ({
  size = 'default',
  className,
  ...rest
}: ComponentProps<typeof Primitive.Root> & { size?: keyof typeof SIZES }) => (
  <Primitive.Root
    data-slot="switch"
    data-size={size}
    className={cn(
      'inline-flex shrink-0 items-center rounded-full border border-transparent outline-none',
      'bg-input transition-colors duration-(--t-press) data-[state=checked]:bg-brand',
      'focus-visible:ring-[3px] focus-visible:ring-ring/50 disabled:cursor-not-allowed disabled:opacity-50',
      SIZES[size].track,
      className,
    )}
    {...rest}
  >
    <Primitive.Thumb
      data-slot="switch-thumb"
      className={cn(
        'block rounded-full bg-white shadow-sm transition-transform duration-(--t-in) ease-(--ease-settle)',
        'data-[state=checked]:translate-x-[calc(100%-2px)] data-[state=unchecked]:translate-x-0',
        SIZES[size].thumb,
      )}
    />
  </Primitive.Root>
)
