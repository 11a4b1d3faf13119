import { Check } from 'lucide-react'
import { cn } from '../../../../kits/cn'

export type StepState = 'done' | 'now' | 'next'

/** Top left, top right, bottom left, bottom right: the blink runs clockwise. */
const CELLS = [
  { delay: '0s', look: 'opacity-100' },
  { delay: '0.22s', look: 'opacity-45' },
  { delay: '0.66s', look: 'opacity-70' },
  { delay: '0.44s', look: 'opacity-90' },
]

/** A step of the work: a small mosaic, and a check once it is done. */
export function MosaicMark({ state }: { state: StepState }) {
  if (state === 'done') {
    return <Check aria-hidden className="-mx-px size-3 shrink-0 text-brand" strokeWidth={3.5} />
  }
  return (
    <span aria-hidden className="grid size-2.5 shrink-0 grid-cols-2 gap-px">
      {CELLS.map(({ delay, look }) => (
        <span key={delay} className={look}>
          <span
            className={cn(
              'block size-full rounded-[1.5px] transition-colors duration-500',
              state === 'next'
                ? 'bg-foreground/25'
                : 'bg-brand motion-safe:animate-[mosaic-blink_1.1s_ease-in-out_infinite]',
            )}
            style={{ animationDelay: delay }}
          />
        </span>
      ))}
    </span>
  )
}

/** All of the work is done. */
export const DoneMark = ({ className }: { className?: string }) => (
  <span
    aria-hidden
    className={cn(
      'flex size-4 shrink-0 items-center justify-center rounded-full bg-brand text-brand-foreground',
      className,
    )}
  >
    <Check className="size-[62%]" strokeWidth={3.5} />
  </span>
)
