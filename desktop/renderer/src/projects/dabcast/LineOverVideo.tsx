// The line that is being spoken, over the video as it will be in the film.
import type { ResultLine } from '../../../../bridge/videoResult'
import type { PackCues } from '../../gallery/usePacks'
import { EffectOverlay } from '../../player/EffectOverlay'
import { useStrings } from '../../words/useStrings'
import type { DrawnLines } from './drawnLines'

export function LineOverVideo(props: {
  line: ResultLine
  drawn: DrawnLines
  packs: ReadonlyMap<string, PackCues>
  failures: ReadonlyMap<string, string>
  /** The fonts of plain captions. */
  css: string
}) {
  const { line, drawn, packs, failures, css } = props
  const t = useStrings()
  const effect = drawn.effectFor(line, packs)
  if (effect?.cue)
    return (
      <EffectOverlay
        key={`${line.id} ${effect.id} ${effect.version}`}
        uiId="add-effect-overlay"
        pack={effect.pack}
        version={effect.version}
        cue={effect.cue}
        ratio={effect.ratio}
      />
    )
  if (effect)
    return (
      <span
        data-ui-id="add-effect-loading"
        className="absolute top-2 left-2 rounded bg-black/60 px-2 py-1 text-white text-xs"
      >
        {failures.has(effect.pack) ? t.effectMissing : t.effectLoading}
      </span>
    )
  const look = drawn.lookOf(drawn.styleOf(line.id))
  return (
    <div
      className="pointer-events-none absolute inset-x-0 flex justify-center px-[6%]"
      style={look.box ? { bottom: '18%' } : { top: '36%' }}
    >
      <span
        data-ui-id="add-preview"
        className={
          look.box
            ? 'wrap-anywhere rounded bg-black/75 px-2 py-1 text-center font-bold text-sm'
            : 'wrap-anywhere text-center font-extrabold text-[22px] leading-tight [paint-order:stroke_fill] [-webkit-text-stroke:4px_#000000cc]'
        }
        style={{ color: look.color, fontFamily: css }}
      >
        {line.text}
      </span>
    </div>
  )
}
