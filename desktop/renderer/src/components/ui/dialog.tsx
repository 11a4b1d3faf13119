import { X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from '../../../../../kits/cn'
import { useStrings } from '../../words/useStrings'

export const Dialog = Primitive.Root

export const DialogTitle = ({ className, ...rest }: ComponentProps<typeof Primitive.Title>) => (
  <Primitive.Title className={cn('font-semibold text-base leading-snug', className)} {...rest} />
)

export function DialogContent({ className, children, ...rest }: ComponentProps<typeof Primitive.Content>) {
  const t = useStrings()
  return (
    <Primitive.Portal>
      <Primitive.Overlay className="dialog-overlay fixed inset-0 z-50 bg-black/40" />
      <Primitive.Content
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
      </Primitive.Content>
    </Primitive.Portal>
  )
}
