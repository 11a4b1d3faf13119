/*
 * Wraps Radix's dialog with the page's look and its own handling of the focus. `DialogContent`
 * draws the overlay, the box and a close button in a portal. Inside it, `Box` notes the focused
 * element when it first renders and focuses it again on closing, unless something else has claimed
 * the keyboard by then.
 */
import { X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import { type ComponentProps, useState } from 'react'
import { cn } from '../../../../../kits/cn'
import { keepKeyboard } from '../../../../../kits/freeKeyboard'
import { useStrings } from '../../words/useStrings'
import { keyboardPlace } from './keyboardPlace'

export const Dialog = Primitive.Root

export const DialogTitle = ({ className, ...rest }: ComponentProps<typeof Primitive.Title>) => (
  <Primitive.Title className={cn('font-semibold text-base leading-snug', className)} {...rest} />
)

/** The entry of a menu goes with it: the keyboard belongs to what the menu was opened on. */
function placeBefore(): HTMLElement | null {
  const place = document.activeElement
  // A menu's entry is removed as the menu closes, so focusing it later would do nothing.
  if (place?.closest('[role=menu]')) return keyboardPlace()
  return place instanceof HTMLElement ? place : null
}

/** Gives the keyboard back to where it was when the dialog opened. */
function Box({ onCloseAutoFocus, ...rest }: ComponentProps<typeof Primitive.Content>) {
  // Passed as a function so that it runs once, on the first render, before Radix moves the focus
  // into the dialog. Later renders would find the focus inside.
  const [before] = useState(placeBefore)
  return (
    <Primitive.Content
      onCloseAutoFocus={event => {
        // The caller's handler goes first and can keep the focus for itself by preventing the
        // default.
        onCloseAutoFocus?.(event)
        keepKeyboard(event)
        // An element no longer in the page cannot take the focus, so Radix's default is left to
        // act.
        if (event.defaultPrevented || !before?.isConnected) return
        // Without this Radix would go on to focus the dialog's trigger.
        event.preventDefault()
        before.focus()
      }}
      {...rest}
    />
  )
}

/**
 * `rest` reaches Radix's content, including handlers such as `onOpenAutoFocus`. The description is
 * explicitly undefined because Radix otherwise expects a description element; a caller can still
 * pass one.
 */
export function DialogContent({ className, children, ...rest }: ComponentProps<typeof Primitive.Content>) {
  const t = useStrings()
  return (
    <Primitive.Portal>
      <Primitive.Overlay className="dialog-overlay fixed inset-0 z-50 bg-black/40" />
      <Box
        aria-describedby={undefined}
        className={cn(
          'dialog-box -translate-1/2 fixed top-1/2 left-1/2 z-50 grid w-[calc(100vw-32px)] max-w-md gap-4',
          'max-h-[calc(100vh-32px)] overflow-y-auto rounded-xl border bg-popover p-5 text-popover-foreground shadow-panel',
          'outline-none',
          className,
        )}
        {...rest}
      >
        {children}
        <Primitive.Close
          aria-label={t.gallery.close}
          className={cn(
            'absolute top-3 right-3 flex size-7 items-center justify-center rounded-md text-muted-foreground',
            'outline-none transition-colors hover:bg-foreground/7 hover:text-foreground',
            'focus-visible:ring-[3px] focus-visible:ring-ring/50',
          )}
        >
          <X className="size-4" />
        </Primitive.Close>
      </Box>
    </Primitive.Portal>
  )
}
