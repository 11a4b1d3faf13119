// What lies in the effect pane at each moment: an effect that was made of the video, the sample of a style that was
// just picked, an effect of the style library, or a plain caption.
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { cn } from '../../../../../kits/cn'
import type { ResultLine } from '../../../../../shared/server/finder'
import type { FilmClock } from '../../player/clock'
import { EffectOverlay } from '../../player/EffectOverlay'
import { useStrings } from '../../words/useStrings'
import { Caption, poseCaption } from './Caption'
import { type LineDrawing, lineAt, type OwnDrawing, ownAfter, ownAt, type PackDrawing } from './drawings'
import { type MadeVideo, madeAt } from './extraction'
import type { ResultModel } from './resultModel'

/** A sample that was picked gives way once the clock has moved this far. */
const SOLO_SECONDS = 0.01

type Drawn = { own: OwnDrawing[]; next: OwnDrawing | null; line: ResultLine | null }
const NOTHING: Drawn = { own: [], next: null, line: null }

const isSame = (a: Drawn, b: Drawn) =>
  a.next?.key === b.next?.key &&
  a.line?.id === b.line?.id &&
  a.own.length === b.own.length &&
  a.own.every(({ key }, index) => key === b.own[index]!.key)

export function EffectLayer(props: {
  clock: FilmClock
  lines: ResultLine[]
  model: ResultModel
  selected: ResultLine | null
  made: MadeVideo | null
  drawingOf: (line: ResultLine) => LineDrawing
  /** The sample of the style that was just picked. */
  solo: PackDrawing | null
  own: OwnDrawing[]
  /** Whether looks are drawn. */
  drawn: boolean
}) {
  const { clock, lines, model, selected, made, drawingOf, solo, own, drawn } = props
  const t = useStrings()
  const [now, setNow] = useState(NOTHING)
  const [passed, setPassed] = useState<string | null>(null)
  const caption = useRef<HTMLSpanElement>(null)
  const showing = useRef(now)

  const pose = (seconds: number) => {
    const { line } = showing.current
    const look = line && model.byLine.get(line.id)?.look
    if (look) poseCaption(caption.current, look, line, seconds)
  }

  const soloKey = solo?.key ?? null
  useEffect(() => {
    if (soloKey === null) return
    const pickedAt = clock.time
    return clock.onTime(seconds => {
      if (Math.abs(seconds - pickedAt) > SOLO_SECONDS) setPassed(soloKey)
    })
  }, [clock, soloKey])

  // Runs on every frame: React hears of it only when something else is to be drawn.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the pose reads what is newest
  useEffect(
    () =>
      clock.onTime(seconds => {
        const covered = madeAt(made, seconds)
        const next: Drawn = {
          own: covered ? [] : ownAt(own, selected, seconds),
          next: ownAfter(own, seconds),
          line: covered ? null : lineAt(lines, selected, seconds),
        }
        if (!isSame(next, showing.current)) {
          showing.current = next
          setNow(next)
        }
        pose(seconds)
      }),
    [clock, lines, model, selected, made, own],
  )
  useLayoutEffect(() => pose(clock.time))

  const sample = solo && passed !== solo.key ? solo : null
  const view = now.line && model.byLine.get(now.line.id)
  const isOwn = now.own.length > 0
  const drawing = isOwn || sample ? null : now.line && drawingOf(now.line)
  const loose = isOwn ? null : (sample ?? (typeof drawing === 'object' ? drawing : null))
  // The one that comes next is there already, so that it begins on its first frame. They keep the order of all: a frame
  // that is moved among its neighbours loads its page again.
  const isShown = ({ key }: OwnDrawing) => now.own.some(shown => shown.key === key)
  const inStep = own.filter(drawing => isShown(drawing) || drawing.key === now.next?.key)
  return (
    <>
      {inStep.map(drawing => (
        <div key={drawing.key} className={cn('absolute inset-0', !isShown(drawing) && 'opacity-0')}>
          <EffectOverlay
            pack={drawing.pack}
            version={drawing.version}
            cue={drawing.cue}
            ratio={drawing.ratio}
            uiId={isShown(drawing) ? 'get-library-effect' : 'get-next-effect'}
            clock={clock}
            offset={drawing.at}
          />
        </div>
      ))}
      {loose && <EffectOverlay {...loose} key={loose.key} uiId="get-library-effect" />}
      {typeof drawing === 'string' && (
        <p
          data-ui-id="get-effect-loading"
          role="status"
          className="absolute top-2 left-2 max-w-[80%] rounded-md bg-black/65 px-2 py-1 text-white text-xs"
        >
          {drawing === 'loading' ? t.effectLoading : t.effectMissing}
        </p>
      )}
      {!isOwn && !sample && drawing === null && now.line && view && drawn && (
        <Caption key={now.line.id} ref={caption} look={view.look} text={now.line.text} />
      )}
    </>
  )
}
