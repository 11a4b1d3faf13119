/*
 * Imports SubRip files in several encodings through the handlers, reads them back from the kept
 * copy, then checks that refused files leave that copy alone. One store in a temporary folder
 * serves all cases, so order matters: the second test starts from what the last encoding case
 * left. The dialog is a stub that answers with whatever `picked` holds when it is opened.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { createImportedSubtitles } from './importedSubtitles'

const dir = mkdtempSync(join(tmpdir(), 'subtitles-'))
afterAll(() => rmSync(dir, { recursive: true }))

let picked: string[] = []
const windows = { ofPage: () => null }
const shell = { windows, dialogs: { open: async () => picked } }
const { handlers, importSubtitleFile } = createImportedSubtitles({ userDataDir: join(dir, 'data'), shell })

const srt = '1\n00:00:01,000 --> 00:00:02,000\n你好\n'
const utf16 = Buffer.from(`\uFEFF${srt}`, 'utf16le')
/**
 * The bytes c4 e3 ba c3 are no valid UTF-8, so `decode` has to guess: two pairs of high bytes
 * against no single one make it Chinese.
 */
const gb18030 = Buffer.concat([Buffer.from(srt.split('你')[0]!), Buffer.from([0xc4, 0xe3, 0xba, 0xc3, 0x0a])])

/**
 * Seven high bytes stand alone here and none in pairs, as the a0 spaces beside the quotes do not
 * count as high.
 */
const western = '1\n00:00:01,000 --> 00:00:02,000\nÇa a été très dur, «\u00a0Käthe\u00a0»\u00a0!\n'

test.each([
  { encoding: 'UTF-8', bytes: Buffer.from(srt) },
  { encoding: 'UTF-8 with a mark', bytes: Buffer.from(`\uFEFF${srt}`) },
  { encoding: 'UTF-16 LE', bytes: utf16 },
  { encoding: 'UTF-16 BE', bytes: Buffer.from(utf16).swap16() },
  { encoding: 'GB18030', bytes: gb18030 },
  { encoding: 'Windows-1252', bytes: Buffer.from(western, 'latin1'), text: western },
])('reads a file in $encoding', async ({ encoding, bytes, text = srt }) => {
  picked = [join(dir, `${encoding}.srt`)]
  writeFileSync(picked[0]!, bytes)
  const subtitles = { name: encoding, text }
  expect(await handlers.subtitlesImport('page')).toEqual({ ok: true, subtitles })
  expect(handlers.subtitlesRead()).toEqual(subtitles)
})

test('a refused file leaves the earlier one, which stays until it is cleared', async () => {
  const kept = handlers.subtitlesRead()
  expect(kept).not.toBe(null)
  const file = join(dir, 'big.srt')
  writeFileSync(file, srt)
  // Lengthens the file to one byte over the limit, so it is refused by its size before it is read.
  truncateSync(file, 20 * 1024 * 1024 + 1)
  expect(await importSubtitleFile(file)).toEqual({ ok: false, error: 'too-big' })
  // The only cue runs backwards, from 0:02 to 0:01, and must not count as a subtitle.
  writeFileSync(file, '\n\n1\n0:02 --> 0:01\nback\n')
  expect(await importSubtitleFile(file)).toEqual({ ok: false, error: 'empty' })
  expect(await importSubtitleFile(join(dir, 'none.srt'))).toEqual({ ok: false, error: 'unreadable' })
  picked = []
  expect(await handlers.subtitlesImport('page')).toEqual({ ok: false, error: 'cancelled' })
  expect(handlers.subtitlesRead()).toEqual(kept)
  // The second call finds both files gone already, which must not throw.
  handlers.subtitlesClear()
  handlers.subtitlesClear()
  expect(handlers.subtitlesRead()).toBe(null)
})
