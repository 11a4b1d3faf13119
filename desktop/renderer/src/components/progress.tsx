// The three ways in which the page shows how far long work has come. None shows 100 % while it still works.
import { cn } from '../../../../kits/cn'
import { percentUnderWay } from '../lib/percent'
import { useStrings } from '../words/useStrings'
import { Button } from './ui/button'

/**
 * Takes a fraction, not a percentage; the range is given as 0 to 100 to match the rounded value.
 */
const aria = (p: number) => ({
  'aria-valuemin': 0,
  'aria-valuemax': 100,
  'aria-valuenow': percentUnderWay(p),
})

/**
 * Exactly 0 leaves the bar empty, while any other value is held between 2 % and 100 % of the
 * width, so that a bare start is visible: 0.005 draws 2 %, 0.4 draws 40 %.
 */
export function Bar({ p = 0, label, className }: { p?: number; label: string; className?: string }) {
  return (
    <span
      role="progressbar"
      {...aria(p)}
      aria-label={label}
      className={cn('block h-[5px] w-full overflow-hidden rounded-full bg-foreground/10', className)}
    >
      <span
        className="block h-full rounded-full bg-brand transition-[width] duration-200 ease-out"
        style={{ width: `${(p === 0 ? 0 : Math.min(1, Math.max(0.02, p))) * 100}%` }}
      />
    </span>
  )
}

const RADIUS = 6.5
/**
 * The length of the whole circle, about 40.84 in units of the view box.
 */
const AROUND = 2 * Math.PI * RADIUS

/**
 * The arc is a single dash: p = 0.25 draws about 10.21 of 40.84, and the gap is a full circle long
 * so no second dash appears. At least 3 % is drawn, even at 0. The rotation moves the start from
 * three o'clock to the top. Radius plus half the stroke is 7.75, which stays inside the box of 8.
 */
export function Ring({ p, className }: { p: number; className?: string }) {
  const circle = { cx: 8, cy: 8, r: RADIUS, fill: 'none', strokeWidth: 2.5 }
  return (
    <svg
      role="progressbar"
      aria-label={`${percentUnderWay(p)}%`}
      {...aria(p)}
      viewBox="0 0 16 16"
      className={cn('size-4 shrink-0', className)}
    >
      <circle {...circle} className="stroke-foreground/15" />
      <circle
        {...circle}
        strokeLinecap="round"
        strokeDasharray={`${Math.max(0.03, p) * AROUND} ${AROUND}`}
        transform="rotate(-90 8 8)"
        className="stroke-brand transition-[stroke-dasharray] duration-200 ease-out"
      />
    </svg>
  )
}

/**
 * Without `onStop` there is no button to stop with.
 */
export function ProgressRow({ label, p, onStop }: { label: string; p: number; onStop?: () => void }) {
  const { exports: words } = useStrings()
  return (
    <div data-ui-id="run-progress" className="flex h-10 items-center gap-3">
      <div className="min-w-0 flex-1">
        <p className="mb-1 flex items-baseline gap-2">
          <span className="min-w-0 flex-1 truncate">{label}</span>
          <span className="text-muted-foreground text-xs tabular-nums">{percentUnderWay(p)}%</span>
        </p>
        <Bar p={p} label={label} />
      </div>
      {onStop && (
        <Button variant="outline" size="xs" data-ui-id="run-cancel" onClick={onStop}>
          {words.stop}
        </Button>
      )}
    </div>
  )
}
