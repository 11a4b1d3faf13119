// An AI writes Markdown wherever it writes at all. Titles and messages show as plain text: the marks go, the words
// stay.

const FENCE = /```[^\n]*\n?/g

/** Undoes the marks of one line, in the order in which they lie inside each other. */
const LINE_MARKS: [mark: RegExp, text: string][] = [
  [/^ {0,3}#{1,6} +/, ''],
  [/^(\s*)[-*+] +/, '$1'],
  [/^ {0,3}> ?/, ''],
  [/^\s*([-*_])(?:\s*\1){2,}\s*$/, ''],
  [/\*{3}([^*]+)\*{3}/g, '$1'],
  [/\*{2}([^*]+)\*{2}/g, '$1'],
  [/__([^_]+)__/g, '$1'],
  [/(^|[^\w*])\*([^\s*][^*]*)\*(?![\w*])/g, '$1$2'],
  [/(^|[^\w_])_([^\s_][^_]*)_(?![\w_])/g, '$1$2'],
  [/~~(.+?)~~/g, '$1'],
  [/`([^`]+)`/g, '$1'],
  [/\[([^\]]+)\]\([^\s)]+\)/g, '$1'],
]

export const plainText = (markdown: string): string =>
  markdown
    .replace(FENCE, '')
    .split('\n')
    .map(line => LINE_MARKS.reduce((text, [mark, kept]) => text.replace(mark, kept), line))
    .join('\n')
    .trim()
