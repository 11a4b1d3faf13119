// The rows of the details panel, each with what it puts into the chat.
import { plainText } from '../../../../../kits/chat-view/plainText'
import { firstLetters } from '../../../../../shared/cutText'
import type { ChatChip } from '../../../../../shared/server/chat'
import type { PictureElement, ResultLine } from '../../../../../shared/server/finder'
import { locationChip } from '../../chat/locationChip'
import { clockTenths } from '../../lib/times'
import type { Strings } from '../../words/tables'
import { type DetailRow, lineRows, lookRows } from './detailRows'
import { colorsOf, isCueLine, type ResultModel, type StyleView } from './resultModel'

export type PanelRow = DetailRow & {
  key: string
  chip: ChatChip | null
  /** Other styles use the same colour. */
  shared?: boolean
  /** The element's words, which can be changed here. */
  editable?: boolean
}

export const styleChip = ({ style }: StyleView): ChatChip => ({
  kind: 'style',
  id: style.id,
  label: plainText(style.title),
})
const lineChip = ({ id, start, text }: ResultLine): ChatChip => ({
  kind: 'line',
  id,
  label: `${clockTenths(start)} ${firstLetters(text, 24)}`,
})

function placeOf(property: string): string {
  if (property === 'text' || property === 'time') return 'content.json → cues'
  return property === 'canvas' ? 'template.json → canvas' : `template.json → tokens → ${property}`
}

/** What the member calls the value: the effect's own name for it, else ours. */
export const rowName = ({ property, name }: DetailRow, { fx }: Strings): string | null =>
  name ?? propertyWord(property, fx.props)

const propertyWord = (property: string, words: object): string | null =>
  Object.hasOwn(words, property) ? words[property as keyof typeof words] : null

export function panelRows(
  picked: {
    model: ResultModel
    view: StyleView | null
    line: ResultLine | null
    canvas: { width: number; height: number } | null
    /** Of the linked effect. */
    rows: DetailRow[]
    /** Where the linked effect lies in the Effects folder. */
    folder: string | null
    /** The look of the style is drawn. */
    isDrawn: boolean
    element: PictureElement | null
    cutPicture: string | null
  },
  t: Strings,
): PanelRow[] {
  const { model, view, line, canvas, folder, isDrawn, element, cutPicture } = picked
  const linked = view?.linked ?? null

  function chipOf(row: DetailRow): ChatChip {
    const { property, shown } = row
    const id = linked?.id ?? ''
    const file = `Effects/${folder ?? linked?.setTitle ?? ''}/${placeOf(property)}`
    return locationChip(
      `effect:${id}:${property}`,
      rowName(row, t) ?? property,
      `${file} = ${shown.value} (${id})`,
    )
  }
  const located = (row: DetailRow, group: string): PanelRow => ({
    ...row,
    key: `${group}:${row.property}`,
    chip: chipOf(row),
  })
  const textRow = (property: string, value: string): DetailRow => ({
    property,
    shown: { kind: 'text', value },
  })

  const rows: PanelRow[] = []
  if (element && linked) {
    const text = (cutPicture && !line?.text ? element.text : line?.text) ?? ''
    if (text) rows.push({ ...located(textRow('text', text), 'element'), editable: true })
  }
  if (element && cutPicture) rows.push(located(textRow('picture', cutPicture), 'element'))
  if (line) {
    const withWords = line.text !== '' && !element && (!view || isDrawn || linked !== null)
    for (const row of lineRows(line, withWords)) {
      rows.push(
        isCueLine(line)
          ? located(row, 'line')
          : { ...row, key: `line:${row.property}`, chip: lineChip(line) },
      )
    }
  }
  if (view && isDrawn) {
    const colors = colorsOf(model)
    for (const row of lookRows(view.look, t.fx)) {
      const users = row.shown.kind === 'color' ? colors.get(row.shown.value) : undefined
      rows.push({
        ...row,
        key: `style:${row.property}`,
        chip: styleChip(view),
        shared: (users?.size ?? 0) > 1,
      })
    }
  }
  for (const row of picked.rows) {
    // What these words name in a video is the size of a text; an effect's picture has one of its own.
    const name = row.name ?? propertyWord(row.property, t.pic.props)
    rows.push(located({ ...row, name }, 'effect'))
  }
  if (picked.rows.length === 0 && canvas) {
    rows.push({
      ...textRow('canvas', `${canvas.width} × ${canvas.height}`),
      key: 'video:canvas',
      chip: null,
    })
  }
  return rows
}
