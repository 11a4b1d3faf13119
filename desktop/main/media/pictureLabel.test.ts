/*
 * Checks the drawtext filter for labels: first the font size worked out for a picture of 320 by
 * 180, then a real ffmpeg run with awkward text.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, expect, test } from 'vitest'
import { ffmpegPath, run } from './ffmpeg'
import { label } from './pictureLabel'

const dir = mkdtempSync(join(tmpdir(), 'label-'))
afterAll(() => rmSync(dir, { recursive: true }))

// Two characters are bound by the height: 180 / 14 is 12.9, so 12. The 56 Latin ones are bound by
// the width: 296 / 33.6 is 8.8, which is raised to the smallest size, 10.
test.each([
  { text: '标题', size: 12 },
  { text: 'a title far too long for a picture as narrow as this one', size: 10 },
])('$text is written in size $size', ({ text, size }) => {
  expect(label(text, join(dir, 'text.txt'), 320, 180)).toContain(`:fontsize=${size}:`)
})

test('any text is drawn', async () => {
  const picture = join(dir, 'out.png')
  // Quote, colon, percent, braces and backslash all mean something to a filter, so both the text
  // and the path of its file carry some.
  const filter = label("it's 100%{n}\n: 标题 \\", join(dir, "it's: a.txt"), 320, 180)
  const source = ['-y', '-v', 'error', '-f', 'lavfi', '-i', 'color=black:s=320x180:d=0.1']
  await run(ffmpegPath(), [...source, '-vf', filter, '-frames:v', '1', picture])
  const corner = await sharp(picture).extract({ left: 0, top: 0, width: 160, height: 30 }).stats()
  // The source is black, so a red channel above 200 can only come from the yellow letters.
  expect(corner.channels[0]!.max).toBeGreaterThan(200)
})
