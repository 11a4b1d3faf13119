import type { CSSProperties, Ref } from 'react'
import type { ResultLine } from '../../../../../shared/server/finder'
import type { Look } from '../../../../../shared/server/styleLibrary'
import { clamp01 } from '../../art/mosaic'

const FALLBACK = '#000000'
const POP_FADE = 0.09
const POP_GROW = 0.16
const POP_FROM = 0.7

/** Styled captions pop in and fade out; the regular ones just stand there. */
export function captionPose({ kind }: Pick<Look, 'kind'>, since: number, left: number) {
  if (kind !== 'flower') return { opacity: 1, scale: 1 }
  return {
    opacity: Math.min(clamp01(since / POP_FADE), clamp01(left / POP_FADE)),
    scale: POP_FROM + (1 - POP_FROM) * clamp01(since / POP_GROW),
  }
}

/** Brings a drawn caption to how it stands at a moment of the video. */
export function poseCaption(
  caption: HTMLElement | null,
  look: Pick<Look, 'kind'>,
  { start, end }: Pick<ResultLine, 'start' | 'end'>,
  seconds: number,
) {
  if (!caption) return
  const { opacity, scale } = captionPose(look, seconds - start, end - seconds)
  caption.style.opacity = String(opacity)
  caption.style.transform = `scale(${scale})`
}

const FONTS = '"Helvetica Neue", "Hiragino Sans GB", sans-serif'

/** A caption in a look. Its box must be a size container: everything is measured by its height. */
export function Caption(props: { look: Look; text: string; ref?: Ref<HTMLSpanElement> }) {
  const { look, text, ref } = props
  const { color, box, boxColor, stroke, y, size } = look
  const behind: CSSProperties = box
    ? { background: boxColor || FALLBACK, padding: '0.2em 0.5em', borderRadius: '0.2em' }
    : stroke
      ? { WebkitTextStroke: `0.14em ${stroke}`, paintOrder: 'stroke fill' }
      : {}
  return (
    <div
      className="pointer-events-none absolute inset-x-[6%] flex -translate-y-1/2 justify-center text-center"
      style={{ top: `${y * 100}%` }}
    >
      <span
        ref={ref}
        className="wrap-anywhere max-w-full text-balance"
        style={{
          color,
          font: `700 ${size * 100}cqh/1.15 ${FONTS}`,
          ...behind,
        }}
      >
        {text}
      </span>
    </div>
  )
}
