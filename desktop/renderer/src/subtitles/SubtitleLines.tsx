// The lines of the subtitle file beside the player. With the keyboard they are one stop, and arrows lead through them.
import { type KeyboardEvent, memo, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { cn } from '../../../../kits/cn'
import { type SubtitleLine, srtTime } from '../../../../shared/subtitles'
import { leaveFocus } from '../player/Transport'

export function SubtitleLines(props: {
  lines: readonly SubtitleLine[]
  now: { index: number; inside: boolean }
  onSeek: (time: number) => void
}) {
  const { lines, now, onSeek } = props
  const list = useRef<HTMLDivElement>(null)
  const blocks = useMemo(() => blocksOf(lines), [lines])
  /** Which line has the keyboard. Tab comes to the one that plays. */
  const [focused, setFocused] = useState<number | null>(null)
  const stop = Math.min(focused ?? now.index, lines.length - 1)
  /** Arrows lead through the list, which must not run away from them. */
  const browses = useRef(false)
  const newestOnSeek = useRef(onSeek)
  useLayoutEffect(() => {
    newestOnSeek.current = onSeek
  })
  const [seek] = useState(() => (time: number) => {
    browses.current = false
    newestOnSeek.current(time)
  })
  const rowOf = (index: number) =>
    list.current!.children[Math.floor(index / BLOCK)]?.children[index % BLOCK] as HTMLElement | undefined

  // biome-ignore lint/correctness/useExhaustiveDependencies: it reads nothing but the page
  useEffect(() => {
    const box = list.current!
    const row = rowOf(now.index)
    if (!row || browses.current) return
    const { top, height } = row.getBoundingClientRect()
    const inBox = top - box.getBoundingClientRect().top
    if (inBox < 0 || inBox + height > box.clientHeight) box.scrollTop += inBox - box.clientHeight / 3
  }, [now.index])

  function onKeyDown(event: KeyboardEvent) {
    const next = { ArrowDown: stop + 1, ArrowUp: stop - 1, Home: 0, End: lines.length - 1 }[event.key]
    if (next === undefined || event.metaKey || event.ctrlKey || event.altKey) return
    event.preventDefault()
    rowOf(next)?.focus()
    browses.current = true
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the arrows lead from one of its buttons to another
    <div
      ref={list}
      data-ui-id="gallery-subtitles-lines"
      onKeyDown={onKeyDown}
      onFocus={({ target }) => setFocused(Number(target.dataset.line))}
      onBlur={() => {
        browses.current = false
        setFocused(null)
      }}
      className="relative max-h-80 overflow-y-auto rounded-lg border p-1"
    >
      {blocks.map((block, index) => {
        const inBlock = (line: number) => {
          const place = line - index * BLOCK
          return place >= 0 && place < BLOCK ? place : null
        }
        return (
          <LineBlock
            key={index}
            lines={block}
            current={now.inside ? inBlock(now.index) : null}
            stop={inBlock(stop)}
            onSeek={seek}
          />
        )
      })}
    </div>
  )
}

/**
 * A film has thousands of lines, and in every frame the browser looks anew at each piece that it may leave undrawn. So
 * those pieces are many lines long.
 */
const BLOCK = 100
/** Of a line of one row. */
const ROW_REM = 3

const blocksOf = (lines: readonly SubtitleLine[]) =>
  Array.from({ length: Math.ceil(lines.length / BLOCK) }, (_, index) =>
    lines.slice(index * BLOCK, (index + 1) * BLOCK),
  )

const LineBlock = memo(function LineBlock(props: {
  lines: readonly SubtitleLine[]
  /** Which of them is spoken now. */
  current: number | null
  /** Which of them Tab comes to. */
  stop: number | null
  onSeek: (time: number) => void
}) {
  const { lines, current, stop, onSeek } = props
  return (
    <div style={{ contentVisibility: 'auto', containIntrinsicSize: `auto ${lines.length * ROW_REM}rem` }}>
      {lines.map((line, index) => (
        <LineRow
          key={line.index}
          line={line}
          current={index === current}
          tabStop={index === stop}
          onSeek={onSeek}
        />
      ))}
    </div>
  )
})

const LineRow = memo(function LineRow(props: {
  line: SubtitleLine
  current: boolean
  tabStop: boolean
  onSeek: (time: number) => void
}) {
  const { line, current, tabStop, onSeek } = props
  return (
    <button
      type="button"
      tabIndex={tabStop ? 0 : -1}
      data-line={line.index - 1}
      aria-current={current || undefined}
      onClick={event => {
        leaveFocus(event)
        onSeek(line.start + 0.001)
      }}
      className={cn(
        'block w-full rounded-md px-2 py-1.5 text-left outline-none hover:bg-foreground/5',
        'focus-visible:ring-2 focus-visible:ring-ring/50 focus-visible:ring-inset',
        current && 'bg-brand/12 hover:bg-brand/16',
      )}
    >
      <span className="flex gap-2 text-muted-foreground text-xs tabular-nums">
        <span>{line.index}</span>
        <span>
          {srtTime(line.start)} --&gt; {srtTime(line.end)}
        </span>
      </span>
      <span className="wrap-anywhere whitespace-pre-line">{line.text}</span>
    </button>
  )
})
