/*
 * Draws the page's button out of a shared base, a variant and a size, with the caller's classes
 * added last. `buttonVariants` joins these classes and can also be used alone, to give another
 * element the same look. `Button` puts them on a real button or, through Radix's Slot, on its
 * child.
 */
import { Slot } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from '../../../../../kits/cn'

/**
 * The aria-disabled rules repeat the disabled ones for elements such as links, which have no
 * disabled state. An icon gets size 4 unless its own class names a size.
 */
const BASE =
  'inline-flex shrink-0 select-none items-center justify-center gap-1.5 whitespace-nowrap rounded-md font-medium ' +
  'outline-none transition-[background-color,border-color,color,box-shadow,scale] duration-(--t-press) ' +
  'focus-visible:ring-[3px] focus-visible:ring-ring/50 active:scale-[0.98] ' +
  'disabled:pointer-events-none disabled:opacity-50 aria-disabled:pointer-events-none aria-disabled:opacity-50 ' +
  "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-4"

const VARIANTS = {
  default: 'bg-foreground/8 text-foreground hover:bg-foreground/12',
  ghost:
    'text-muted-foreground hover:bg-foreground/7 hover:text-foreground aria-expanded:bg-foreground/7 aria-expanded:text-foreground',
  outline: 'border bg-card text-foreground shadow-xs hover:bg-accent dark:border-input/70',
  brand: 'bg-brand text-brand-foreground shadow-xs hover:bg-brand/90',
  secondary: 'bg-black/55 text-white backdrop-blur-sm hover:bg-black/70',
  destructive:
    'bg-destructive text-white shadow-xs hover:bg-destructive/90 focus-visible:ring-destructive/40',
}

const SIZES = {
  default: 'h-8 px-3 text-sm',
  xs: 'h-6 gap-1 rounded px-2 text-xs',
  sm: 'h-7 px-2.5 text-sm',
  lg: 'h-10 rounded-lg px-5 text-sm',
  icon: 'size-8',
  'icon-xs': 'size-6.5',
}

type Look = { variant?: keyof typeof VARIANTS; size?: keyof typeof SIZES; className?: string }

export const buttonVariants = ({ variant = 'default', size = 'default', className }: Look = {}) =>
  cn(BASE, VARIANTS[variant], SIZES[size], className)

/** With `asChild` the single child element becomes the button, a link for example. */
export function Button(props: ComponentProps<'button'> & Look & { asChild?: boolean }) {
  // `className` is taken out of `rest`, or the spread below would replace the joined classes with
  // it.
  const { variant = 'default', size = 'default', asChild = false, className, ...rest } = props
  const Element = asChild ? Slot.Root : 'button'
  // A button in a form submits it by default, hence the explicit type, which a link must not get.
  // `rest` comes last, so a caller can still pass type 'submit'.
  return (
    <Element
      data-slot="button"
      data-variant={variant}
      data-size={size}
      className={buttonVariants({ variant, size, className })}
      {...(!asChild && { type: 'button' })}
      {...rest}
    />
  )
}
