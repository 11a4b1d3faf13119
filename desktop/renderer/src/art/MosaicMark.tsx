import { cn } from '../../../../kits/cn'

export type StepState = 'done' | 'now' | 'next'

/** Top left, top right, bottom left, bottom right: the blink runs clockwise. */
const DELAYS = ['0s', '0.22s', '0.66s', '0.44s']

export const MosaicMark = ({ state, className }: { state: StepState; className?: string }) => (
  <span aria-hidden className={cn('grid size-2.5 shrink-0 grid-cols-2 gap-px', className)}>
    {DELAYS.map(animationDelay => (
      <span
        key={animationDelay}
        className={cn(
          'transition-colors duration-500',
          state === 'next' ? 'bg-foreground/15' : 'bg-brand',
          state === 'now' && 'motion-safe:animate-[mosaic-blink_1.1s_ease-in-out_infinite]',
        )}
        style={{ animationDelay }}
      />
    ))}
  </span>
)
