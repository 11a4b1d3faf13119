/*
 * Draws a small box or circle with a tick, a dash for 'mixed', or nothing when unchecked, hidden
 * from screen readers.
 */
import { Check, Minus } from 'lucide-react'
import { cn } from '../../../../../kits/cn'

/** Only the drawing: the control that holds it says its state. */
export function CheckMark(props: {
  /**
   * Only an explicit false draws the empty box; leaving it out means checked.
   */
  checked?: boolean | 'mixed'
  round?: boolean
  onPicture?: boolean
  className?: string
}) {
  const { checked, round = false, onPicture = false, className } = props
  const Sign = checked === 'mixed' ? Minus : Check
  // Used for the unchecked state alone; the other states have the brand colour on pictures too.
  const off = onPicture ? 'border-white/80 bg-black/30' : 'border-foreground/60 bg-background/85'
  return (
    <span
      aria-hidden
      className={cn(
        'flex size-[18px] shrink-0 items-center justify-center border shadow-xs transition-colors duration-150',
        round ? 'rounded-full' : 'rounded-[4px]',
        checked === false ? off : 'border-brand bg-brand text-brand-foreground',
        className,
      )}
    >
      {checked !== false && <Sign className="motion-pop size-3" strokeWidth={3} />}
    </span>
  )
}
