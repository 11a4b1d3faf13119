// The subtitle file that all subtitle effects play: the standard one, the same for each so that they can be compared,
// or the one that the member imported.
import { useSyncExternalStore } from 'react'
import type { Cue } from '../../../../shared/effectFormat'
import { parseSrt, type SubtitleLine } from '../../../../shared/subtitles'
import type { SubtitlesImport } from '../../../bridge/subtitles'
import { cueForLine } from '../effects/cueForLine'
import { bridge } from '../state/bridge'

export type SubtitleFile = {
  /** Null for the standard file. */
  name: string | null
  lines: SubtitleLine[]
  /** Up to the end of the last line, in seconds. */
  length: number
}

export function fileOf(name: string | null, text: string): SubtitleFile {
  const lines = parseSrt(text)
  // A text that gives no lines has length 0. The standard file ends at 36.5, the end of its
  // twelfth line.
  return { name, lines, length: lines.at(-1)?.end ?? 0 }
}

/**
 * The line's number becomes the cue's id, as text.
 */
export const cueOf = (sample: Cue, { index, start, end, text }: SubtitleLine): Cue =>
  cueForLine(sample, { id: String(index), start, end, text })

const SAMPLE_SRT = `1
00:00:00,500 --> 00:00:02,400
Welcome to Lumaquill.

2
00:00:02,600 --> 00:00:05,200
This is the standard subtitle file.

3
00:00:05,400 --> 00:00:08,300
Every subtitle effect plays these same lines,

4
00:00:08,500 --> 00:00:11,000
so you can compare them side by side.

5
00:00:11,400 --> 00:00:12,600
Short line.

6
00:00:12,900 --> 00:00:17,200
A longer line shows how the effect handles a sentence that runs close to the edge of the frame.

7
00:00:17,600 --> 00:00:20,800
Two rows are fine too:
this is the second row.

8
00:00:22,000 --> 00:00:24,600
中文字幕也一样可以用。

9
00:00:24,800 --> 00:00:27,400
每一句按它自己的时间出现。

10
00:00:27,800 --> 00:00:30,400
Numbers like 2026, 4444 and 99.5% work.

11
00:00:30,700 --> 00:00:33,300
Import your own .srt to replace these lines,

12
00:00:33,500 --> 00:00:36,500
then export the whole thing as ProRes 4444.
`

/**
 * Parsed once, when the module loads. Keep it a single object: readImported compares by identity
 * to tell whether the standard file is still playing.
 */
export const STANDARD = fileOf(null, SAMPLE_SRT)

/**
 * Replaced as a whole and not changed in place, since useSyncExternalStore redraws only when the
 * snapshot is another object.
 */
let current = STANDARD
let asked = false
const listeners = new Set<() => void>()

function set(file: SubtitleFile) {
  current = file
  // Goes over a copy, so a listener that subscribes or leaves during the round doesn't change who
  // is told.
  for (const listener of [...listeners]) listener()
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  if (!asked) {
    // Set before the read starts, so that later subscribers don't start a second one. The kept
    // file is asked for at the first use and not at load.
    asked = true
    void readImported()
  }
  return () => void listeners.delete(listener)
}

/**
 * A kept file without lines is passed over, and the standard one stays.
 */
async function readImported() {
  const kept = await bridge().subtitlesRead()
  const file = kept && fileOf(kept.name, kept.text)
  // The member may have chosen another one meanwhile.
  if (file && file.lines.length > 0 && current === STANDARD) set(file)
}

export const useSubtitles = (): SubtitleFile => useSyncExternalStore(subscribe, () => current)

export async function importSubtitles(): Promise<
  { ok: true; lines: number } | Exclude<SubtitlesImport, { ok: true }>
> {
  const answer = await bridge().subtitlesImport()
  // An answer that isn't ok goes to the caller as it came, and the current file keeps playing.
  if (!answer.ok) return answer
  const file = fileOf(answer.subtitles.name, answer.subtitles.text)
  set(file)
  return { ok: true, lines: file.lines.length }
}

export async function resetSubtitles() {
  // Waits for the bridge first: if the clearing fails, the caller gets the error and the imported
  // file stays current.
  await bridge().subtitlesClear()
  set(STANDARD)
}
