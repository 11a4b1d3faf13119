// All that is said in a video, line by line. With the keyboard one line at a time is a stop, and arrows lead to the others.
import { type KeyboardEvent, memo, useEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { AddHubResult, ResultLine } from '../../../../../shared/server/finder'
import type { LibraryEntry } from '../../../../../shared/server/styleLibrary'
import { useNear } from '../../gallery/previews'
import type { DrawnLines } from './drawnLines'
import { LineRow } from './LineRow'

export type Filter = 'all' | 'flower' | 'regular'

export type ListProps = {
  result: AddHubResult
  drawn: DrawnLines
  library: LibraryEntry[]
  /** The line that is spoken now. */
  current: ResultLine | undefined
  onPlay: (line: ResultLine) => void
  onStyle: (line: string, style: string | null) => void
}

export function LineList({ filter, ...props }: ListProps & { filter: Filter }) {
  const { result, drawn, current } = props
  const list = useRef<HTMLDivElement>(null)
  const lines = useMemo(
    () =>
      result.lines.filter(
        ({ id }) => filter === 'all' || (filter === 'flower') === (drawn.styleOf(id) !== null),
      ),
    [result, drawn, filter],
  )
  const blocks = useMemo(() => blocksOf(lines), [lines])
  /** The line that Tab comes to: where the member was last, or what has been spoken since. */
  const [stopId, setStop] = useState<string | null>(null)
  const stop = lines.find(({ id }) => id === stopId) ?? lines[0]
  const rowOf = ({ id }: ResultLine) =>
    list.current!.querySelector<HTMLElement>(`[data-line="${CSS.escape(id)}"]`)

  useEffect(() => {
    if (current && !isAtWork(list.current!)) setStop(current.id)
  }, [current])
  const spoken = useRef<HTMLElement | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a line that is far away is there once it is the stop
  useEffect(() => {
    const row = stop && stop === current && rowOf(stop)
    if (!row) return
    // Whoever scrolled away from the spoken line wants to stay there.
    const follows = !spoken.current || isInSight(spoken.current)
    spoken.current = row
    if (follows && !isInSight(row) && !isAtWork(row)) return bringIntoSight(row)
  }, [stop, current])

  function onKeyDown(event: KeyboardEvent) {
    const target = event.target as HTMLElement
    const row = target.closest<HTMLElement>('[data-line]')
    // The open list of styles has its own arrows.
    if (!row || !stop || event.metaKey || event.ctrlKey || event.altKey) return
    const at = lines.indexOf(stop)
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: lines.length - 1 }[event.key]
    if (next === undefined) return
    event.preventDefault()
    const line = lines[next]
    if (!line) return
    const control = controlsOf(row).indexOf(target)
    flushSync(() => setStop(line.id)) // makes its row where it is far away
    controlsOf(rowOf(line)!)[control]?.focus()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the arrows lead from one of its buttons to another
    <div
      ref={list}
      data-ui-id="add-lines"
      onKeyDown={onKeyDown}
      onFocus={({ target }) => {
        const row = target.closest<HTMLElement>('[data-line]')
        if (row) setStop(row.dataset.line!)
      }}
      className="-mx-1.5"
    >
      {blocks.map((block, index) => (
        <LineBlock
          {...props}
          key={block[0]!.id}
          lines={block}
          isFirst={index === 0}
          current={current && block.includes(current) ? current : undefined}
          stop={stop && block.includes(stop) ? stop : undefined}
        />
      ))}
    </div>
  )
}

const controlsOf = (row: HTMLElement) => [...row.querySelectorAll<HTMLElement>('button')]

const panelOf = (element: HTMLElement) => element.closest<HTMLElement>('[data-ui-id=panel]')!

/** The member's keyboard is in the panel or in a list that it has opened. */
function isAtWork(list: HTMLElement): boolean {
  const { activeElement } = document
  return panelOf(list).contains(activeElement) || Boolean(activeElement?.closest('[data-slot$=-content]'))
}

function isInSight(row: HTMLElement): boolean {
  if (!row.isConnected) return false // far away, lines may be gone again
  const [place, view] = [row, panelOf(row)].map(element => element.getBoundingClientRect())
  return place!.top >= view!.top && place!.bottom <= view!.bottom
}

/** Lines that are made only when they come near push it away again; so it is held until the member scrolls. */
function bringIntoSight(row: HTMLElement): () => void {
  const panel = panelOf(row)
  const held = new ResizeObserver(() => {
    if (isInSight(row)) return
    const top = row.getBoundingClientRect().top - panel.getBoundingClientRect().top
    panel.scrollTop += top - panel.clientHeight / 3
  })
  held.observe(row.closest('[data-ui-id=add-lines]')!)
  const release = () => held.disconnect()
  for (const event of ['wheel', 'pointerdown']) panel.addEventListener(event, release, { once: true })
  return release
}

/**
 * An hour of talk has more than a thousand lines: those far out of sight are not made until they come near. About so
 * many are in sight at the top, and more could not be made within one frame.
 */
const BLOCK = 10
/** Of a line of two rows. */
const ROW_REM = 3.5

const blocksOf = (lines: readonly ResultLine[]) =>
  Array.from({ length: Math.ceil(lines.length / BLOCK) }, (_, index) =>
    lines.slice(index * BLOCK, (index + 1) * BLOCK),
  )

type BlockProps = ListProps & { lines: ResultLine[]; isFirst: boolean; stop: ResultLine | undefined }

const LineBlock = memo(function LineBlock(props: BlockProps) {
  const { lines, isFirst, result, drawn, library, current, stop, onPlay, onStyle } = props
  const list = useRef<HTMLUListElement>(null)
  const isNear = useNear(list) || isFirst || stop !== undefined
  const height = `${lines.length * ROW_REM}rem`
  return (
    <ul
      ref={list}
      style={isNear ? { contentVisibility: 'auto', containIntrinsicHeight: `auto ${height}` } : { height }}
    >
      {isNear &&
        lines.map(line => (
          <LineRow
            key={line.id}
            line={line}
            style={drawn.styleOf(line.id)}
            pick={result.flowers[line.id]}
            library={library}
            isCurrent={line === current}
            isStop={line === stop}
            onPlay={onPlay}
            onStyle={onStyle}
          />
        ))}
    </ul>
  )
})
