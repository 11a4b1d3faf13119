// SubRip text as the core accepts it and the page shows it: both must see the same lines in the same file.

export type SubtitleLine = { index: number; start: number; end: number; text: string }
type Cue = Omit<SubtitleLine, 'index'>

const SAME_START_SECONDS = 0.05

export function parseSrt(text: string): SubtitleLine[] {
  const rows = text.replace(/^\uFEFF/, '').split(/\r\n?|\n/)
  const times = rows.map(timesOf)
  const startsCue = (row: number) =>
    times[row] !== null || (/^\s*\d+\s*$/.test(rows[row]!) && times[row + 1] != null)

  const cues: Cue[] = []
  for (let row = 0; row < rows.length; row++) {
    const time = times[row]
    if (!time) continue
    const texts: string[] = []
    // A cue number without a blank row before it still begins the next cue.
    while (row + 1 < rows.length && rows[row + 1]!.trim() !== '' && !startsCue(row + 1)) {
      const cleaned = clean(rows[++row]!)
      if (cleaned) texts.push(cleaned)
    }
    if (texts.length > 0 && time.end > time.start) cues.push({ ...time, text: texts.join('\n') })
  }
  return withoutOverlaps(cues.sort((a, b) => a.start - b.start || a.end - b.end))
}

function withoutOverlaps(cues: Cue[]): SubtitleLine[] {
  const lines: SubtitleLine[] = []
  for (const cue of cues) {
    const last = lines.at(-1)
    if (last && last.end > cue.start) {
      if (cue.start - last.start < SAME_START_SECONDS) continue
      last.end = cue.start
    }
    lines.push({ index: lines.length + 1, ...cue })
  }
  return lines
}

const TIME = String.raw`(?:(\d{1,9}):)?(\d{1,2}):(\d{1,2})(?:[,.](\d{1,3}))?`
const TIMES = new RegExp(String.raw`${TIME}\s*-->\s*${TIME}`)

function timesOf(row: string): { start: number; end: number } | null {
  // The pattern alone would try every digit of a damaged file.
  const match = row.includes('-->') ? TIMES.exec(row) : null
  return match && { start: seconds(match.slice(1, 5)), end: seconds(match.slice(5, 9)) }
}

function seconds([hours = '0', minutes, secs, fraction = '']: (string | undefined)[]): number {
  const whole = Number(hours) * 3600 + Number(minutes) * 60 + Number(secs)
  return whole + Number(fraction.padEnd(3, '0')) / 1000
}

/** A text row without its tags and override blocks. */
const clean = (row: string) => without(without(row, /<\/?[a-z]/gi, '>'), /\{\\/g, '}').trim()

function without(text: string, opening: RegExp, closing: string): string {
  let kept = ''
  let from = 0
  for (const match of text.matchAll(opening)) {
    if (match.index < from) continue
    const end = text.indexOf(closing, match.index)
    if (end === -1) break
    kept += text.slice(from, match.index)
    from = end + 1
  }
  return kept + text.slice(from)
}

export function srtTime(time: number): string {
  const milliseconds = Math.max(0, Math.round(time * 1000))
  const two = (value: number) => String(Math.floor(value)).padStart(2, '0')
  const whole = milliseconds / 1000
  const fraction = String(milliseconds % 1000).padStart(3, '0')
  return `${two(whole / 3600)}:${two((whole / 60) % 60)}:${two(whole % 60)},${fraction}`
}

/** The index of the line that holds the time, or -1. The lines are in order and do not overlap. */
export function lineAt(lines: readonly Pick<SubtitleLine, 'start' | 'end'>[], time: number): number {
  let low = 0
  let high = lines.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (lines[middle]!.start <= time) low = middle + 1
    else high = middle
  }
  return low > 0 && time < lines[low - 1]!.end ? low - 1 : -1
}
