// A guide is Markdown whose links act on the window: they open a page, run an action, record a choice or point at a
// control. What a section's links do makes its kind.

export type GoLink = { kind: 'go'; page: string }
export type DoLink = { kind: 'do'; action: string }
export type PickLink = { kind: 'pick'; key: string; value: string; recommended: boolean }
export type PointLink = {
  kind: 'point'
  /** Controls by their `data-ui-id`: the first that can be seen is meant. */
  ui?: string[]
  /** A place of the page by its `data-ai-location`, where no control is named. */
  at?: string
  /** Which of several like controls. */
  n?: string
  /** The page to open while no such control is there. */
  page?: string
  /** How long to look for it, in milliseconds. */
  wait?: number
  /** Not everybody has it: a step goes on without it. */
  optional?: true
}
export type GuideLink = GoLink | DoLink | PickLink | PointLink

export type GuidePiece =
  | { kind: 'text'; text: string }
  /** Without a link where its address means nothing here. */
  | { kind: 'link'; label: string; link: GuideLink | null }
/** Its place in the text names it: the member's ticks outlast a change of language. */
export type GuideLine = { line: number; pieces: GuidePiece[] }
export type SectionKind = 'text' | 'picks' | 'actions' | 'steps'
export type GuideSection = { title: string; help?: string; kind: SectionKind; lines: GuideLine[] }
export type Guide = { title: string; sections: GuideSection[] }

const LINK = /\[([^\]]+)\]\(([^)\s]+)(?:\s+"([^"]*)")?\)/g
const HEADING = /^(##?)\s+(.*)$/
const ITEM = /^\s*(?:\d+\.|[-*])\s+(.*)$/

export function parseGuide(markdown: string): Guide {
  const guide: Guide = { title: '', sections: [] }
  let title: string | null = null
  let lines: GuideLine[] = []
  let prose = new Set<number>()
  function close() {
    if (title !== null) guide.sections.push(sectionOf(title, lines, prose))
  }
  for (const [index, raw] of markdown.split('\n').entries()) {
    const text = raw.trimEnd()
    const line = index + 1
    const [, mark, heading] = HEADING.exec(text) ?? []
    if (mark === '#') guide.title = heading!
    else if (mark) {
      close()
      title = heading!
      lines = []
      prose = new Set()
    } else if (text) {
      const [, item] = ITEM.exec(text) ?? []
      if (item === undefined) prose.add(line)
      lines.push({ line, pieces: pieces(item ?? text.trim()) })
    }
  }
  close()
  return guide
}

const isLinked = ({ pieces }: GuideLine) => pieces.some(({ kind }) => kind === 'link')

/** What stands before the first thing to press explains the section. */
function sectionOf(title: string, lines: GuideLine[], prose: ReadonlySet<number>): GuideSection {
  const kind = kindOf(lines)
  const first = lines.findIndex(line => !prose.has(line.line) || isLinked(line))
  if (kind === 'text' || first <= 0) return { title, kind, lines }
  return { title, help: lines.slice(0, first).map(plainLine).join('\n'), kind, lines: lines.slice(first) }
}

function kindOf(lines: readonly GuideLine[]): SectionKind {
  const kinds = new Set(lines.flatMap(linksOf).map(({ link }) => link.kind))
  if (kinds.size === 0) return 'text'
  if (kinds.size > 1) return 'steps'
  return kinds.has('pick') ? 'picks' : kinds.has('do') ? 'actions' : 'steps'
}

/** The links of a line that mean something, each with its place among the line's pieces. */
export const linksOf = ({ pieces }: GuideLine) =>
  pieces.flatMap((piece, index) =>
    piece.kind === 'link' && piece.link ? [{ index, label: piece.label, link: piece.link }] : [],
  )

export const plainLine = ({ pieces }: GuideLine) =>
  pieces.map(piece => (piece.kind === 'text' ? piece.text : piece.label)).join('')

function pieces(text: string): GuidePiece[] {
  const found: GuidePiece[] = []
  let at = 0
  for (const { index, 0: whole, 1: label, 2: href, 3: title } of text.matchAll(LINK)) {
    if (index > at) found.push({ kind: 'text', text: text.slice(at, index) })
    found.push({ kind: 'link', label: label!, link: parseLink(href!, title) })
    at = index + whole.length
  }
  if (at < text.length) found.push({ kind: 'text', text: text.slice(at) })
  return found
}

export function parseLink(href: string, title?: string): GuideLink | null {
  const [, form, rest = ''] = /^tw:(go\/|do\/|pick\/|point\?)(.*)$/.exec(href) ?? []
  if (!form) return null
  if (form === 'point?') return pointLink(new URLSearchParams(rest))
  const text = decoded(rest)
  if (!text) return null
  if (form === 'go/') return { kind: 'go', page: text }
  if (form === 'do/') return { kind: 'do', action: text }
  const [key, value] = text.split('=')
  const recommended = title === 'recommended' || title === '推荐'
  return key && value ? { kind: 'pick', key, value, recommended } : null
}

function pointLink(values: URLSearchParams): PointLink | null {
  const ui = (values.get('ui') ?? '').split('|').filter(Boolean)
  const at = values.get('at')
  if (ui.length === 0 && !at) return null
  const [n, page, wait] = [values.get('n'), values.get('page'), Number(values.get('wait'))]
  return {
    kind: 'point',
    ...(ui.length > 0 && { ui }),
    ...(at && { at }),
    ...(n && { n }),
    ...(page && { page }),
    ...(wait > 0 && { wait }),
    ...(values.get('optional') === '1' && { optional: true }),
  }
}

function decoded(text: string): string | null {
  try {
    return decodeURIComponent(text)
  } catch {
    return null // a % that begins nothing
  }
}

/** Writes a link as a guide has it. */
export function hrefOf(link: GuideLink): string {
  switch (link.kind) {
    case 'go':
      return `tw:go/${link.page}`
    case 'do':
      return `tw:do/${link.action}`
    case 'pick':
      return `tw:pick/${link.key}=${link.value}`
    case 'point': {
      const { ui, at, n, page, wait, optional } = link
      const values = new URLSearchParams()
      const fields = { ui: ui?.join('|'), at, n, page, wait, optional: optional && 1 }
      for (const [name, value] of Object.entries(fields)) if (value) values.set(name, String(value))
      return `tw:point?${values.toString().replaceAll('%7C', '|')}`
    }
  }
}
