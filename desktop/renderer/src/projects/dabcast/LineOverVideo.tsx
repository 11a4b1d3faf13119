// The line that is being spoken, over the video as it will be in the film.
import { useLayoutEffect, useRef } from 'react'
import { cn } from '../../../../../kits/cn'
import type { ResultLine } from '../../../../../shared/server/finder'
import type { PackCues } from '../../gallery/usePacks'
import type { FilmClock } from '../../player/clock'
import { EffectOverlay } from '../../player/EffectOverlay'
import { useStrings } from '../../words/useStrings'
import { poseCaption } from '../result/Caption'
import type { DrawnLines, RowsOf } from './drawnLines'
import { FilmCaption } from './FilmCaption'

type Props = {
  clock: FilmClock
  line: ResultLine | undefined
  /** Those after it. */
  coming: readonly ResultLine[]
  drawn: DrawnLines
  packs: ReadonlyMap<string, PackCues>
  failures: ReadonlyMap<string, string>
  /** The fonts of plain captions. */
  css: string
  rowsOf: RowsOf
}

export function LineOverVideo(props: Props) {
  return (
    <>
      <Effects {...props} />
      {props.line && <Plain {...props} line={props.line} />}
    </>
  )
}

/**
 * The effect of the line, and unseen the one that comes next and the next of another pack, so that each begins on its
 * first frame. Two pages of a pack take turns: each loads once and then only gets other words.
 */
function Effects({ clock, line, coming, drawn, packs }: Props) {
  const seats = useRef(new Map<string, string>())
  const withCue = (one: ResultLine) => {
    const effect = drawn.effectFor(one, packs)
    return effect?.cue ? [{ ...effect, cue: effect.cue, line: one }] : []
  }
  const now = line ? withCue(line) : []
  const ahead = coming.flatMap(withCue)
  const next = ahead.slice(0, 1)
  // Another pack has to load its page first, which may take longer than one line on a busy computer.
  const known = [...now, ...next].map(({ pack }) => pack)
  const later = ahead.filter(({ pack }) => !known.includes(pack)).slice(0, 1)
  const seated = [...now, ...next, ...later].map(effect => {
    const [first, second] = [0, 1].map(seat => `${effect.pack} ${seat}`) as [string, string]
    const isTaken = (seat: string) => line && effect.line !== line && seats.current.get(seat) === line.id
    const own = [first, second].find(seat => seats.current.get(seat) === effect.line.id)
    const seat = own ?? (isTaken(first) ? second : first)
    seats.current.set(seat, effect.line.id)
    return { ...effect, seat }
  })
  // A frame that is moved among its neighbours loads its page again.
  seated.sort((a, b) => (a.seat < b.seat ? -1 : 1))
  return seated.map(({ seat, pack, version, cue, ratio, line: of }) => (
    <div key={seat} className={cn('absolute inset-0', of !== line && 'opacity-0')}>
      <EffectOverlay
        uiId={of === line ? 'add-effect-overlay' : 'add-next-effect'}
        pack={pack}
        version={version}
        cue={cue}
        ratio={ratio}
        clock={clock}
        offset={of.start}
      />
    </div>
  ))
}

/** What is to be seen of a line without an effect, or before its effect is here. */
function Plain({ clock, line, drawn, packs, failures, css, rowsOf }: Props & { line: ResultLine }) {
  const t = useStrings()
  const caption = useRef<HTMLSpanElement>(null)
  const look = drawn.lookOf(drawn.styleOf(line.id))
  useLayoutEffect(() => {
    // The film lets every line pop in that stands on no box.
    const kind = look.box ? 'regular' : 'flower'
    return clock.onTime(seconds => poseCaption(caption.current, { kind }, line, seconds))
  }, [clock, line, look.box])
  const effect = drawn.effectFor(line, packs)
  if (effect?.cue) return null
  if (effect)
    return (
      <span
        data-ui-id="add-effect-loading"
        className="absolute top-2 left-2 rounded bg-black/60 px-2 py-1 text-white text-xs"
      >
        {failures.has(effect.pack) ? t.effectMissing : t.effectLoading}
      </span>
    )
  return (
    <div className="pointer-events-none absolute inset-0 [container-type:size]">
      <FilmCaption ref={caption} look={look} rows={rowsOf(line.text, look)} fonts={css} />
    </div>
  )
}
