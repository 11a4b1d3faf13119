// The line that is being spoken, over the video as it will be in the film.
import type { ResultLine } from '../../../../bridge/videoResult'
import type { PackCues } from '../../gallery/usePacks'
import { EffectOverlay } from '../../player/EffectOverlay'
import { useStrings } from '../../words/useStrings'
import { Caption } from '../result/Caption'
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
    <div className="pointer-events-none absolute inset-0 [container-type:size]">
      <Caption
        uiId="add-preview"
        look={{ ...look, size: look.size / lineHeight(css) }}
        text={line.text}
        fonts={css}
      />
    </div>
  )
}

const pen = document.createElement('canvas').getContext('2d')

/** In ems. The film's letters are so large that a whole line, not the font's em, has the size of the look. */
function lineHeight(fonts: string): number {
  if (!pen) return 1
  pen.font = `700 100px ${fonts}`
  const { fontBoundingBoxAscent, fontBoundingBoxDescent } = pen.measureText('x')
  return (fontBoundingBoxAscent + fontBoundingBoxDescent) / 100
}
