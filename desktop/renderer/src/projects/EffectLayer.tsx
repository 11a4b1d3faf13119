// What lies in the effect pane at each moment: an effect that was made of the video, the sample of a style that was
// just picked, a library effect, or a plain caption.
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { cn } from '../../../../kits/cn'
import type { ResultLine } from '../../../bridge/contract'
import type { FilmClock } from '../player/clock'
import { EffectOverlay } from '../player/EffectOverlay'
import { useStrings } from '../words/useStrings'
import { Caption, captionPose } from './Caption'
import { type LineDrawing, lineAt, type OwnDrawing, ownAfter, ownAt, type PackDrawing } from './drawings'
import { type MadeVideo, madeAt } from './extraction'
import type { ResultModel } from './resultModel'

/** A sample that was picked gives way once the clock has moved this far. */
const SOLO_SECONDS = 0.01

type Drawn = { own: OwnDrawing | null; next: OwnDrawing | null; line: ResultLine | null }
const NOTHING: Drawn = { own: null, next: null, line: null }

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
    if (!look || !caption.current) return
    const { opacity, scale } = captionPose(look, seconds - line.start, line.end - seconds)
    caption.current.style.opacity = String(opacity)
    caption.current.style.transform = `scale(${scale})`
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
          own: covered ? null : ownAt(own, seconds),
          next: ownAfter(own, seconds),
          line: covered ? null : lineAt(lines, selected, seconds),
        }
        const before = showing.current
        if (
          next.own?.key !== before.own?.key ||
          next.next?.key !== before.next?.key ||
          next.line?.id !== before.line?.id
        ) {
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
  const drawing = now.own || sample ? null : now.line && drawingOf(now.line)
  const loose = now.own ? null : (sample ?? (typeof drawing === 'object' ? drawing : null))
  // The one that comes next is there already, so that it begins on its first frame.
  const inStep = [now.own, now.next].filter(overlay => overlay !== null)
  return (
    <>
      {inStep.map(({ key, at, ...effect }) => (
        <div key={key} className={cn('absolute inset-0', key !== now.own?.key && 'opacity-0')}>
          <EffectOverlay
            {...effect}
            uiId={key === now.own?.key ? 'get-library-effect' : 'get-next-effect'}
            clock={clock}
            offset={at}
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
      {!now.own && !sample && drawing === null && now.line && view && drawn && (
        <Caption key={now.line.id} ref={caption} look={view.look} text={now.line.text} />
      )}
    </>
  )
}
