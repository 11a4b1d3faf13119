// An AI writes Markdown wherever it writes at all. Titles and messages show as plain text: the marks go, the words
// stay.

/** Marks around words touch them: "*.mp4 and *.mov" holds none. They are undone in the order in which they lie inside each other. */
const LINE_MARKS: [mark: RegExp, text: string][] = [
  [/^ {0,3}#{1,6} +/, ''],
  [/^(\s*)[-*+] +/, '$1'],
  [/^ {0,3}> ?/, ''],
  [/^\s*([-*_])(?:\s*\1){2,}\s*$/, ''],
  [/\*{3}(?!\s)([^*]+)(?<!\s)\*{3}/g, '$1'],
  [/\*{2}(?!\s)([^*]+)(?<!\s)\*{2}/g, '$1'],
  [/(?<!\w)__(?!\s)([^_]+)(?<!\s)__(?!\w)/g, '$1'],
  [/(^|[^\w*])\*(?!\s)([^*]+)(?<!\s)\*(?![\w*])/g, '$1$2'],
  [/(^|[^\w_])_(?!\s)([^_]+)(?<!\s)_(?![\w_])/g, '$1$2'],
  [/~~(.+?)~~/g, '$1'],
  [/\[([^\]]+)\]\([^\s)]+\)/g, '$1'],
]
const FENCE = /^([^`]*)`{3,}[^`]*$/
/** A sign that marks nothing by a backslash, or code. */
const LITERAL = /\\([*_`])|(?<!`)(`+)(?!`)(.+?)(?<!`)\2(?!`)/g

/** In code every sign counts. */
export function plainText(markdown: string): string {
  const lines: string[] = []
  let isCode = false
  for (const line of markdown.split('\n')) {
    const fence = FENCE.exec(line)
    const text = fence ? fence[1]! : line
    if (!fence || text.trim()) lines.push(isCode ? text : plainLine(text))
    if (fence) isCode = !isCode
  }
  return lines.join('\n').trim()
}

function plainLine(line: string): string {
  const literals: string[] = []
  const marked = line.replace(
    LITERAL,
    (_, sign: string | undefined, _ticks, code: string) => `\0${literals.push(sign ?? code) - 1}\0`,
  )
  return LINE_MARKS.reduce((text, [mark, kept]) => text.replace(mark, kept), marked).replace(
    /\0(\d+)\0/g,
    (_, index) => literals[Number(index)] ?? '',
  )
}
