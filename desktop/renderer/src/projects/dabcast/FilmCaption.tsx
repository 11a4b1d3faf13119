// A plain caption over the video, where and as large as the film draws it.
import type { Ref } from 'react'
import { cn } from '../../../../../kits/cn'
import type { Look } from '../../../../../shared/server/styleLibrary'
import { captionRows } from './captionRows'

const percentOf = (height: number) => `${height * 100}cqh`

/** Its box must be a size container: everything is measured by its height. */
export function FilmCaption(props: { look: Look; rows: string; fonts: string; ref: Ref<HTMLSpanElement> }) {
  const { look, rows, fonts, ref } = props
  const { color, box, boxColor, stroke, y, size } = look
  const place = box
    ? { bottom: percentOf(Math.max(0, 1 - y - size * 0.6)) }
    : { top: percentOf(y), transform: 'translateY(-50%)' }
  return (
    <div
      className="pointer-events-none absolute inset-x-0 grid justify-items-center whitespace-pre text-center [text-spacing-trim:space-all] *:[grid-area:1/1]"
      style={{ ...place, font: `700 ${percentOf(size * emOfLine(fonts))}/${percentOf(size)} ${fonts}` }}
    >
      {/* Below the letters of all rows: each row has a box of its own, which reaches into its neighbours. */}
      {box && (
        <div aria-hidden className="text-transparent">
          <span
            className="[box-decoration-break:clone]"
            style={{ background: boxColor ?? '#000000', padding: percentOf(0.012) }}
          >
            {rows}
          </span>
        </div>
      )}
      <span
        ref={ref}
        data-ui-id="add-preview"
        className={cn('relative', !box && 'block')}
        style={{
          color,
          ...(stroke &&
            !box && {
              WebkitTextStroke: `${percentOf(size * 0.14)} ${stroke}`,
              paintOrder: 'stroke fill',
              textShadow: `${percentOf(0.003)} ${percentOf(0.003)} rgb(0 0 0 / 0.5)`,
            }),
        }}
      >
        {rows}
      </span>
    </div>
  )
}

const PEN_PX = 100
let pen: CanvasRenderingContext2D | undefined

/** Made for the first caption: the window opens sooner without it. */
function penWith(fonts: string) {
  pen ??= document.createElement('canvas').getContext('2d')!
  pen.font = `700 ${PEN_PX}px ${fonts}`
  return pen
}

/** The film's letters are so large that a whole line, not the font's em, has the size of the look. */
function emOfLine(fonts: string): number {
  const { fontBoundingBoxAscent, fontBoundingBoxDescent } = penWith(fonts).measureText('x')
  return PEN_PX / (fontBoundingBoxAscent + fontBoundingBoxDescent)
}

/** What the film leaves free on both sides, and a little for its own way of measuring. */
const roomOf = ({ box }: Look) => (box ? 0.84 : 0.88) * 0.98

/** The text with its rows, in a picture whose width is `ratio` of its height. */
export function inRows(text: string, look: Look, fonts: string, ratio: number): string {
  const emHeight = look.size * emOfLine(fonts)
  const widest = (roomOf(look) * ratio * PEN_PX) / emHeight
  const pen = penWith(fonts)
  return captionRows(text, widest, piece => pen.measureText(piece).width).join('\n')
}
