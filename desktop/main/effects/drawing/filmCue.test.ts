/*
 * Films a cue through createCueFilms with a stub stage and the real ffmpeg, then decodes the file.
 * The stub paints one colour when a check is asked for and another when none is, so the pixels
 * tell which pass wrote the film.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { pipeToFfmpeg, rawFrames } from '../../media/ffmpeg'
import { createCueFilms } from './filmCue'
import type { OnCheck, OpenStage, Stage } from './stage'

test('a film whose page draws itself wrongly is drawn anew, and nothing of the first is left', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'film-cue-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  const file = join(dir, 'film.mkv')
  const film = { width: 16, height: 16, fps: 10 }
  const [wrong, right] = [0xff0000ff, 0xff00ff00]
  const stage = {
    missingFonts: new Set<string>(),
    load: async () => {},
    show: async () => ({ ...film, frames: 5 }),
    fit: async () => {},
    async drawInk(frame: number, onCheck?: OnCheck) {
      // Frame 4 is the last of five: its failed check is awaited just before that frame is
      // written, and the film starts again without checks.
      onCheck?.(Promise.resolve(frame !== 4))
      // The odd run 513 repeats one colour 256 times from pixel 0, which is the whole 16 × 16
      // frame.
      return Uint32Array.of(0, 2 * 256 + 1, onCheck ? wrong : right)
    },
    close: async () => {},
  }
  const films = createCueFilms((async () => stage as unknown as Stage) as OpenStage)
  await films.filmCue({
    effect: { id: '0123456789', dir },
    cue: { id: 'a', class: 'a', start: 0, end: 0.5 },
    expected: film,
    sizeFor: size => size,
    // The second pass needs -y to overwrite the first one's file, and ffv1 is lossless, so colours
    // compare exactly.
    encode: (raw, feed) => pipeToFfmpeg(['-y', '-v', 'error', ...rawFrames(raw), '-c:v', 'ffv1', file], feed),
    signal: undefined,
    onProgress: () => {},
  })
  await films.close()
  const args = ['-v', 'error', '-i', file, '-pix_fmt', 'rgba', '-f', 'rawvideo', '-']
  const pixels = new Uint32Array(Uint8Array.from(execFileSync('ffmpeg', args)).buffer)
  expect([pixels.length, new Set(pixels)]).toEqual([5 * 256, new Set([right])])
})
