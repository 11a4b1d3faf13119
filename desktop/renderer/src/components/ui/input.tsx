/*
 * Puts one shared set of classes on the native input and textarea and hands the other props
 * straight to them, so both work controlled or uncontrolled.
 */
import type { ComponentProps } from 'react'
import { cn } from '../../../../../kits/cn'

/**
 * Holds no height, since the two differ there: Input is fixed at h-9, while TextArea grows with
 * its content.
 */
const FIELD = cn(
  'w-full min-w-0 rounded-md border border-input bg-card px-3 text-sm shadow-xs outline-none',
  'transition-[border-color,box-shadow] duration-(--t-press) placeholder:text-muted-foreground',
  'focus-visible:border-ring focus-visible:ring-[3px] focus-visible:ring-ring/40',
  'aria-invalid:border-destructive aria-invalid:ring-destructive/25',
  'disabled:pointer-events-none disabled:cursor-not-allowed disabled:opacity-50',
)

export const Input = ({ type, className, ...rest }: ComponentProps<'input'>) => (
  <input type={type} data-slot="input" className={cn(FIELD, 'h-9', className)} {...rest} />
)

/** For texts of several rows; it is as high as they are. */
export const TextArea = ({ className, ...rest }: ComponentProps<'textarea'>) => (
  <textarea className={cn(FIELD, 'field-sizing-content block resize-none py-1.5', className)} {...rest} />
)
