// Finds out which letters stand in a video: the font, its weight and size, and where they lie to a fraction of a
// pixel. It draws the words in every font that the member's computer has and compares. This folder is bundled and sent
// to a page there.

import { EXACT, inkBox, NEARLY_LEVEL } from '../../../../in-page/letters/pen'
import { EM, fontOf, loadFonts, middleOf, pen, take } from './drawnWords'
import { type FoundLine, facesFor, fitLine } from './fitLine'
import type { Fitted, FittedLine, LetterAsk, LetterLine, PageFrame } from './letterAsk'

/** Lines of one piece of writing mostly share their font, and small ones do not tell it well. */
const ownFaceLead = 0.03

export async function fitLetters([frame]: [PageFrame], ask: LetterAsk): Promise<Fitted> {
  await loadFonts(ask.fonts)
  const found = ask.lines.map(line =>
    slopesOf(line)
      .map(turn => fitLine(frame, { ...line, turn }, facesFor(ask, line.text)))
      .reduce((one, other) => (other.fit.score > one.fit.score ? other : one)),
  )
  const main = found.reduce((one, other) => (other.line.length > one.line.length ? other : one))
  const alike = found.map(own => {
    if (JSON.stringify(own.fit.face) === JSON.stringify(main.fit.face)) return own
    const shared = fitLine(frame, own.line, [main.fit.face])
    return own.fit.score > shared.fit.score + ownFaceLead ? own : { ...shared, lead: main.lead }
  })

  const whole = new OffscreenCanvas(frame.width, frame.height)
  const brush = whole.getContext('2d')!
  const lines = alike.map(one => placed(one, frame, brush))

  const { data } = brush.getImageData(0, 0, frame.width, frame.height)
  let mask = ''
  for (let at = 3; at < data.length; at += 4) mask += String.fromCharCode(data[at]!)
  return { lines, mask: btoa(mask), width: frame.width, height: frame.height }
}

/** The corners of a short word tell little about its slope: a letter below the line is enough to move one. */
const slopesOf = ({ turn, length, height }: LetterLine) =>
  turn !== 0 && Math.abs(turn) * length < height * 0.25 ? [turn, 0] : [turn]

/** Where the line lies in the video. It is drawn there as well. */
function placed(
  { line, fit, patch, lead }: FoundLine,
  frame: PageFrame,
  brush: OffscreenCanvasRenderingContext2D,
): FittedLine {
  const { face, place, score } = fit
  const { perPx } = patch
  const size = place.size / perPx
  take(face, place.spacing, place.gap)
  const box = inkBox(pen, line.text)
  const perEm = size / EM
  const across = (place.x - patch.width / 2) / perPx - (box.advance / 2) * perEm
  const down = (place.y - patch.height / 2) / perPx + middleOf(box) * perEm
  const [cos, sin] = [Math.cos(line.turn), Math.sin(line.turn)]
  const x = line.x + across * cos - down * sin
  const y = line.y + across * sin + down * cos

  brush.save()
  brush.translate(x - frame.x0, y - frame.y0)
  brush.rotate(line.turn)
  brush.transform(1, NEARLY_LEVEL, 0, 1, 0, (-NEARLY_LEVEL * box.advance * perEm) / 2)
  brush.textRendering = EXACT
  brush.font = fontOf(face, size)
  brush.fontKerning = face.isKerned ? 'auto' : 'none'
  brush.letterSpacing = `${place.spacing * size}px`
  brush.wordSpacing = `${place.gap * size}px`
  brush.fillText(line.text, 0, 0)
  brush.restore()

  const widthTo = (end: number) => inkBox(pen, line.text.slice(0, end)).advance * perEm
  const piece = (match: RegExpMatchArray): [number, number] => [
    widthTo(match.index!),
    widthTo(match.index! + match[0].length),
  ]
  return {
    text: line.text,
    ...face,
    size,
    spacing: place.spacing,
    wordSpacing: place.gap,
    x,
    y,
    turn: line.turn,
    width: box.advance * perEm,
    score,
    lead,
    words: [...line.text.matchAll(/\S+/g)].map(piece),
    letters: [...line.text.matchAll(/\S/gu)].map(piece),
  }
}
