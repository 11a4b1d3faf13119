// Replaces text in a file byte for byte: a file in another encoding than UTF-8 keeps everything around the edit.

type Edit = { old: string; new: string; all: boolean }

// A character for each byte, so that texts can be searched like bytes.
const asBytes = (text: string) => Buffer.from(text).toString('latin1')
const countOf = (text: string, part: string) => text.split(part).length - 1
const withCrlf = (text: string) => text.replace(/\r?\n/g, '\r\n')

export function editedFile(
  bytes: Buffer,
  edit: Edit,
  path: string,
): { bytes: Buffer /** Places replaced. */; count: number } {
  const text = bytes.toString('latin1')
  let [old, next] = [asBytes(edit.old), asBytes(edit.new)]
  if (old === '') throw new Error('old is empty')
  let found = countOf(text, old)
  if (found === 0 && text.includes('\r\n') && /(^|[^\r])\n/.test(old)) {
    const foundWithCrlf = countOf(text, withCrlf(old))
    if (foundWithCrlf > 0) {
      found = foundWithCrlf
      old = withCrlf(old)
      next = withCrlf(next)
    }
  }
  if (found === 0 || (found > 1 && !edit.all)) {
    const hint = found > 1 ? '; give more of the text around it, or all: true' : ''
    throw new Error(`old was found ${found} times in ${path}${hint}`)
  }
  const at = text.indexOf(old)
  const edited = edit.all
    ? text.split(old).join(next)
    : text.slice(0, at) + next + text.slice(at + old.length)
  return { bytes: Buffer.from(edited, 'latin1'), count: edit.all ? found : 1 }
}
