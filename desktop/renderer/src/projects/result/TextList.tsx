/*
 * Lists the lines with the dot of their style and their start time, and reports a click through
 * `onPick`. Just one button can be reached by Tab; the arrows, Home and End move the focus among
 * the rest. That movement closes a loop: a key focuses another button, its `onFocus` stores the id
 * in `lastId`, and the next render makes that button the stop. Picking is separate, so walking
 * through the list with the keys picks nothing.
 */
import { type KeyboardEvent, memo, useState } from 'react'
import { cn } from '../../../../../kits/cn'
import type { ResultLine } from '../../../../../shared/server/finder'
import { clockTenths } from '../../lib/times'
import { leaveFocus } from '../../player/Transport'
import { NO_STYLE_DOT, type ResultModel } from './resultModel'

/** The lines of a result, each a button that plays it. Tab stops at one of them, and arrows lead to the others. */
export const TextList = memo(function TextList(props: {
  lines: ResultLine[]
  model: ResultModel
  picked: ResultLine | null
  onPick: (line: ResultLine) => void
}) {
  const { lines, model, picked, onPick } = props
  const [lastId, setLast] = useState<string | null>(null)
  // The line focused last wins over the picked one, and the first line is the last resort. With c
  // focused last and b picked the stop is c; if c has left the list it is b, and without either it
  // is the first line. An id is taken only if a line still has it, or Tab could not get into the
  // list at all.
  const stop = [lastId, picked?.id].find(id => lines.some(line => line.id === id)) ?? lines[0]?.id

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const { key, target, currentTarget } = event
    // Combinations with these keys are left to the browser and to shortcuts.
    if (event.metaKey || event.ctrlKey || event.altKey) return
    const buttons = [...currentTarget.children] as HTMLElement[]
    // Works because each child of the list is one button, in the order of the lines. A wrapper or
    // a heading between them would throw the positions off.
    const at = buttons.indexOf(target as HTMLElement)
    // A key that is not in this table gives undefined and is let through. Home gives 0, so the
    // check that follows must not be one for truth.
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: buttons.length - 1 }[key]
    if (next === undefined) return
    // Keeps the arrows, Home and End from scrolling the panel as well.
    event.preventDefault()
    // Before the first and after the last there is no button, so the focus stays where it is and
    // does not wrap round.
    buttons[next]?.focus()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the arrows lead from one of its buttons to another
    <div className="-mx-1.5 flex flex-col" onKeyDown={onKeyDown}>
      {lines.map(line => (
        <TextLine
          key={line.id}
          line={line}
          dot={model.byLine.get(line.id)?.dot ?? NO_STYLE_DOT}
          isPicked={line.id === picked?.id}
          isStop={line.id === stop}
          onFocus={setLast}
          onPick={onPick}
        />
      ))}
    </div>
  )
})

/**
 * Memoized so that moving the focus draws again only the line that loses the stop and the one that
 * gains it. This holds as long as the caller's `onPick` stays the same function; `setLast` always
 * does.
 */
const TextLine = memo(function TextLine(props: {
  line: ResultLine
  dot: string
  isPicked: boolean
  isStop: boolean
  onFocus: (id: string) => void
  onPick: (line: ResultLine) => void
}) {
  const { line, dot, isPicked, isStop, onFocus, onPick } = props
  return (
    <button
      type="button"
      data-ui-id={`text-${line.id}`}
      tabIndex={isStop ? 0 : -1}
      aria-pressed={isPicked}
      onFocus={() => onFocus(line.id)}
      onClick={event => {
        leaveFocus(event)
        onPick(line)
      }}
      className={cn(
        'flex h-8 items-center gap-2 rounded-md px-1.5 text-left outline-none',
        '[contain-intrinsic-height:32px] [content-visibility:auto] focus-visible:ring-[3px] focus-visible:ring-ring/50',
        isPicked ? 'bg-accent' : 'hover:bg-foreground/4',
      )}
    >
      <span className={cn('size-2 shrink-0 rounded-full', dot)} />
      <span className="min-w-0 flex-1 truncate">{line.text}</span>
      <span className="text-muted-foreground text-xs tabular-nums">{clockTenths(line.start)}</span>
    </button>
  )
})
