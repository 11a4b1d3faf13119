// A guide is Markdown whose links point at controls of the window. Sections of steps are followed, all others read.

export type PointLink = {
  /** Controls by their `data-ui-id`: the first that can be seen is meant. */
  ui: string[]
  /** Which of several like controls. */
  n?: string
  /** The page to open while no such control is there. */
  page?: string
  waitMs?: number
}
export type GuidePiece = { text: string; link?: PointLink }
/** Its place in the text names it: the member's ticks outlast a change of language. */
export type GuideLine = { line: number; pieces: GuidePiece[] }
export type GuideSection = { title: string; help: string; lines: GuideLine[] }
export type Guide = { title: string; sections: GuideSection[] }

const LINK = /\[([^\]]+)\]\(([^)\s]+)\)/g
const ITEM = /^\s*(?:\d+\.|[-*])\s+(.*)$/

export function parseGuide(markdown: string): Guide {
  const guide: Guide = { title: '', sections: [] }
  for (const [index, raw] of markdown.split('\n').entries()) {
    const text = raw.trimEnd()
    const [, mark, title] = /^(##?)\s+(.*)$/.exec(text) ?? []
    const section = guide.sections.at(-1)
    if (mark === '#') guide.title = title!
    else if (mark) guide.sections.push({ title: title!, help: '', lines: [] })
    else if (section && text.trim()) {
      const [, item] = ITEM.exec(text) ?? []
      if (item === undefined && section.lines.length === 0) {
        section.help = [section.help, text.trim()].filter(Boolean).join('\n')
      } else section.lines.push({ line: index + 1, pieces: piecesOf(item ?? text.trim()) })
    }
  }
  return guide
}

function piecesOf(text: string): GuidePiece[] {
  const pieces: GuidePiece[] = []
  let at = 0
  for (const match of text.matchAll(LINK)) {
    if (match.index > at) pieces.push({ text: text.slice(at, match.index) })
    const link = linkOf(match[2]!)
    pieces.push({ text: match[1]!, ...(link && { link }) })
    at = match.index + match[0].length
  }
  if (at < text.length) pieces.push({ text: text.slice(at) })
  return pieces
}

function linkOf(href: string): PointLink | null {
  const [, query] = /^tw:point\?(.*)$/.exec(href) ?? []
  const values = new URLSearchParams(query)
  const ui = (values.get('ui') ?? '').split('|').filter(Boolean)
  if (ui.length === 0) return null
  const [n, page, waitMs] = [values.get('n'), values.get('page'), Number(values.get('wait'))]
  return { ui, ...(n && { n }), ...(page && { page }), ...(waitMs > 0 && { waitMs }) }
}

export type Target = { key: string; label: string; link: PointLink }
export const targetsOf = ({ line, pieces }: GuideLine): Target[] =>
  pieces.flatMap(({ text, link }, index) => (link ? [{ key: `${line}:${index}`, label: text, link }] : []))

export const stepsOf = ({ sections }: Guide): GuideLine[] =>
  sections.flatMap(({ lines }) => lines).filter(line => targetsOf(line).length > 0)

export function isLineDone(line: GuideLine, done: readonly string[]): boolean {
  const targets = targetsOf(line)
  return targets.length > 0 && targets.every(({ key }) => done.includes(key))
}
