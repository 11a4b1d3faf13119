// The SRT file whose lines every subtitle effect is shown with, in place of the standard ones. The application keeps
// one copy until the member goes back to those.

import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { parseSrt } from '../../../shared/subtitles'
import type { Handlers, PageId } from '../../bridge/contract'
import type { Subtitles, SubtitlesImport } from '../../bridge/subtitles'
import type { Shell } from '../../shell/shell'
import { readJson } from '../base/jsonFiles'
import { reportUnless } from '../base/report'

const MAX_BYTES = 20 * 1024 * 1024

type Deps = {
  userDataDir: string
  shell: { dialogs: Pick<Shell['dialogs'], 'open'>; windows: Pick<Shell['windows'], 'ofPage'> }
}

export function createImportedSubtitles({ userDataDir, shell }: Deps) {
  const dir = join(userDataDir, 'subtitles')
  const textFile = join(dir, 'current.srt')
  const nameFile = join(dir, 'current.json')

  async function pickFile(page: PageId): Promise<string | undefined> {
    const [file] = await shell.dialogs.open({
      window: shell.windows.ofPage(page),
      kinds: 'files',
      many: false,
      filters: [{ name: 'SubRip', extensions: ['srt'] }],
    })
    return file
  }

  /** `keep`: what is done with a file that holds subtitles. */
  async function importSubtitleFile(
    file: string | undefined,
    keep: (subtitles: Subtitles) => void = keepForEffects,
  ): Promise<SubtitlesImport> {
    if (!file) return { ok: false, error: 'cancelled' }
    try {
      if ((await stat(file)).size > MAX_BYTES) return { ok: false, error: 'too-big' }
      const text = decode(await readFile(file))
      if (parseSrt(text).length === 0) return { ok: false, error: 'empty' }
      const subtitles = { name: basename(file, extname(file)), text }
      keep(subtitles)
      return { ok: true, subtitles }
    } catch (error) {
      reportUnless('gone', 'Importing subtitles', error)
      return { ok: false, error: 'unreadable' }
    }
  }

  function keepForEffects({ name, text }: Subtitles) {
    mkdirSync(dir, { recursive: true })
    writeAtomic(textFile, text, { flush: true })
    writeAtomic(nameFile, JSON.stringify({ name }))
  }

  function readSubtitles(): Subtitles | null {
    const kept = readJson(nameFile)
    if (!isRecord(kept) || typeof kept.name !== 'string') return null
    try {
      return { name: kept.name, text: readFileSync(textFile, 'utf8') }
    } catch (error) {
      reportUnless('gone', 'Reading the imported subtitles', error)
      return null
    }
  }

  function clearSubtitles() {
    for (const file of [textFile, nameFile]) rmSync(file, { force: true })
  }

  const handlers = {
    subtitlesRead: () => readSubtitles(),
    subtitlesImport: async page => importSubtitleFile(await pickFile(page)),
    subtitlesPick: async page => importSubtitleFile(await pickFile(page), () => {}),
    subtitlesClear: () => clearSubtitles(),
  } satisfies Partial<Handlers>

  return { importSubtitleFile, readSubtitles, clearSubtitles, handlers }
}

/** Subtitle files rarely say how they are encoded, and old ones are not UTF-8: Chinese or western European. */
export function decode(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes)
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder('utf-16be').decode(bytes)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder(isChinese(bytes) ? 'gb18030' : 'windows-1252').decode(bytes)
  }
}

/** A Chinese character is two high bytes; a western letter with an accent is one, with plain letters around it. */
function isChinese(bytes: Uint8Array): boolean {
  // French sets a space of this code before its marks and beside its quotes.
  const isHigh = (byte = 0) => byte > 0x80 && byte !== 0xa0
  let pairs = 0
  let single = 0
  for (let at = 0; at < bytes.length; at++) {
    if (!isHigh(bytes[at])) continue
    if (isHigh(bytes[at + 1])) {
      pairs++
      at++
    } else single++
  }
  return pairs > single
}
