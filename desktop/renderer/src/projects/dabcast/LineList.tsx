// All that is said in a video, line by line.
import { memo, useMemo, useRef } from 'react'
import type { ResultLine } from '../../../../bridge/videoResult'
import type { LibraryEntry } from '../../effects/styleLibrary'
import { useNear } from '../../gallery/previews'
import type { AddHubResult, DrawnLines } from './drawnLines'
import { LineRow } from './LineRow'

export type Filter = 'all' | 'flower' | 'regular'

type ListProps = {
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
  const blocks = useMemo(
    () =>
      blocksOf(
        result.lines.filter(
          ({ id }) => filter === 'all' || (filter === 'flower') === (drawn.styleOf(id) !== null),
        ),
      ),
    [result, drawn, filter],
  )
  return (
    <div data-ui-id="add-lines" className="-mx-1.5">
      {blocks.map((lines, index) => (
        <LineBlock
          {...props}
          key={lines[0]!.id}
          lines={lines}
          isFirst={index === 0}
          current={current && lines.includes(current) ? current : undefined}
        />
      ))}
    </div>
  )
}

/** An hour of talk has more than a thousand lines: those far out of sight are not made until they come near. */
const BLOCK = 25
/** Of a line of two rows. */
const ROW_REM = 3.5

const blocksOf = (lines: readonly ResultLine[]) =>
  Array.from({ length: Math.ceil(lines.length / BLOCK) }, (_, index) =>
    lines.slice(index * BLOCK, (index + 1) * BLOCK),
  )

const LineBlock = memo(function LineBlock(props: ListProps & { lines: ResultLine[]; isFirst: boolean }) {
  const { lines, isFirst, result, drawn, library, current, onPlay, onStyle } = props
  const list = useRef<HTMLUListElement>(null)
  const isNear = useNear(list) || isFirst
  return (
    <ul
      ref={list}
      style={{
        contentVisibility: 'auto',
        containIntrinsicHeight: `auto ${lines.length * ROW_REM}rem`,
        ...(!isNear && { height: `${lines.length * ROW_REM}rem` }),
      }}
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
            onPlay={onPlay}
            onStyle={onStyle}
          />
        ))}
    </ul>
  )
})
