import { memo } from 'react'
import { cn } from '../../../../../kits/cn'
import type { ResultLine } from '../../../../../shared/server/finder'
import { clockTenths } from '../../lib/times'
import { leaveFocus } from '../../player/Transport'
import { NO_STYLE_DOT, type ResultModel } from './resultModel'

/** The lines of a result, each a button that plays it. */
export const TextList = memo(function TextList(props: {
  lines: ResultLine[]
  model: ResultModel
  picked: ResultLine | null
  onPick: (line: ResultLine) => void
}) {
  const { lines, model, picked, onPick } = props
  return (
    <div className="-mx-1.5 flex flex-col">
      {lines.map(line => (
        <button
          key={line.id}
          type="button"
          data-ui-id={`text-${line.id}`}
          aria-pressed={line.id === picked?.id}
          onClick={event => {
            leaveFocus(event)
            onPick(line)
          }}
          className={cn(
            'flex h-8 items-center gap-2 rounded-md px-1.5 text-left outline-none',
            '[contain-intrinsic-height:32px] [content-visibility:auto] focus-visible:ring-[3px] focus-visible:ring-ring/50',
            line.id === picked?.id ? 'bg-accent' : 'hover:bg-foreground/4',
          )}
        >
          <span
            className={cn('size-2 shrink-0 rounded-full', model.byLine.get(line.id)?.dot ?? NO_STYLE_DOT)}
          />
          <span className="min-w-0 flex-1 truncate">{line.text}</span>
          <span className="text-muted-foreground text-xs tabular-nums">{clockTenths(line.start)}</span>
        </button>
      ))}
    </div>
  )
})
