/*
 * Draws one button and its tooltip purely from what the caller passes in, and keeps no state. The
 * title stands in both; the tooltip adds the tip, the lists of changes and the detail, each only
 * when given. While busy, the icon spins and a press does nothing, but the button is marked with
 * aria-disabled instead of disabled, so it can still take focus and open its tooltip.
 */
import type { LucideIcon } from 'lucide-react'
import { cn } from '../../../../kits/cn'
import { Tooltip, TooltipContent, TooltipProvider, TooltipTrigger } from '../components/ui/tooltip'
import type { Changes } from './sourceFace'

/** The small button that tells of a newer version, with what is behind it in its tooltip. */
export function Entry(props: {
  icon: LucideIcon
  title: string
  /**
   * Seen in the tooltip only; in the button it is there for screen readers.
   */
  hint: string
  tip?: string
  /**
   * Stays visible in a narrow top bar, where the title is hidden from sight.
   */
  progress?: string
  /**
   * Labels serve as React keys, so they must differ within one entry. Lines are keyed by position
   * and may repeat.
   */
  changes?: Changes[]
  /**
   * Keeps its line breaks and can be selected, so that an error's text can be copied.
   */
  detail?: string
  isBusy?: boolean
  onPress: () => void
}) {
  const { icon: Icon, title, hint, tip, progress, changes = [], detail, isBusy = false, onPress } = props
  return (
    <TooltipProvider delayDuration={300}>
      <Tooltip>
        <TooltipTrigger asChild>
          <button
            type="button"
            data-ui-id="update-entry"
            aria-busy={isBusy}
            aria-disabled={isBusy}
            onClick={isBusy ? undefined : onPress}
            className={cn(
              'app-no-drag flex h-7 max-w-56 shrink-0 items-center gap-1.5 rounded-md bg-amber-500/15 px-2 text-amber-800 text-xs',
              'outline-none transition-colors hover:bg-amber-500/25 focus-visible:ring-[3px] focus-visible:ring-ring/50 dark:text-amber-200',
            )}
          >
            <Icon className={cn('size-3.5 shrink-0', isBusy && 'animate-spin')} />
            <span className="truncate font-medium @max-[460px]/topbar:sr-only">{title}</span>
            {progress && <span className="tabular-nums">{progress}</span>}
            <span className="sr-only">{hint}</span>
          </button>
        </TooltipTrigger>
        <TooltipContent
          align="end"
          sideOffset={6}
          className="max-h-[60vh] max-w-80 overflow-y-auto text-left"
        >
          <p className="font-semibold">{title}</p>
          <p>{hint}</p>
          {tip && <p className="mt-1 opacity-80">{tip}</p>}
          {changes.map(({ label, lines }) => (
            <section key={label} className="mt-2">
              <p className="font-semibold">{label}</p>
              <ul className="list-disc pl-4">
                {lines.map((line, index) => (
                  <li key={index}>{line}</li>
                ))}
              </ul>
            </section>
          ))}
          {detail && <p className="mt-1 select-text whitespace-pre-wrap opacity-60">{detail}</p>}
        </TooltipContent>
      </Tooltip>
    </TooltipProvider>
  )
}
