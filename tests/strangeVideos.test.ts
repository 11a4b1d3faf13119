// Videos as phones, cameras and recorders write them, in the player of the real application.

import { execFileSync } from 'node:child_process'
import { appendFileSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { withSignedInApp } from '../tools/signedIn'

// The names of dropped files get lost in a browser whose language setting is not installed.
const env = { LANG: 'xx_XX.UTF-8', LC_ALL: '' }

test('a video that the browser does not understand plays all the same, and one without a length shows it', () =>
  withSignedInApp(
    async ({ page, userDataDir }) => {
      // Four seconds of test picture and tone. The codec options come after the inputs, so they
      // apply to the output, and the ending of the name chooses the container.
      const draw = (name: string, ...code: string[]) => {
        const file = join(userDataDir, name)
        const source = ['-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=25:d=4', '-f', 'lavfi', '-i', 'sine=d=4']
        execFileSync('ffmpeg', ['-v', 'error', ...source, ...code, file])
        return file
      }
      const open = async (file: string) => {
        await page.click('hub-get')
        await page.drop('project-import', [file])
      }
      // Both strings are expressions for the page and are pasted into larger ones. While the
      // element is missing, the time is undefined, which matches none of the patterns, so the wait
      // goes on.
      const video = `document.querySelector('[data-ui-id="project-video-pane-video"] video')`
      const time = `document.querySelector('[data-ui-id="project-video-time"]')?.textContent`

      // Percent sign, ampersand, quotes and hash all have a meaning in addresses or markup, so the
      // name has to survive each step. Live mode writes no length into the file, yet 0:04 must
      // appear.
      await open(draw('50% & "家" #1.webm', '-c:v', 'libvpx', '-live', '1'))
      await page.waitFor(`/ 0:04/.test(${time})`, 'its length')

      // The browser would play its sound alone, before a black picture.
      await open(draw('Camera.mov', '-c:v', 'mjpeg'))
      await page.waitFor(`${video}?.src.includes('/copy?') && ${video}.videoWidth > 0`, 'its picture')
      await page.click('project-video-toggle')
      // The clock has to move as well as the video: "0:01" and "0:00.5" match, "0:00" and "0:00.0"
      // do not.
      await page.waitFor(`${video}.currentTime > 0.5 && /^0:0[^0]|^0:00\\.[^0]/.test(${time})`, 'playing')
      await expect.poll(() => page.errors).toEqual([])
    },
    { env },
  ))

test('the open screen follows a recording that is still being written, and a newer cut in its place', () =>
  withSignedInApp(async ({ page, userDataDir }) => {
    const draw = (name: string, colour: string, seconds: number) => {
      const file = join(userDataDir, name)
      const source = ['-f', 'lavfi', '-i', `color=${colour}:s=320x180:r=25:d=${seconds}`]
      // A key frame every 25 frames is one each second. In live mode the header is not completed
      // afterwards, so the first part of the file is like a recording in progress.
      execFileSync('ffmpeg', ['-v', 'error', ...source, '-g', '25', '-live', '1', file])
      return file
    }
    // From a text such as "0:03 / 0:20" this takes "0:20", the whole length.
    const length = async () => (await page.text('project-video-time')).split('/ ')[1]
    // A picture of another origin keeps its pixels to itself; a screenshot tells them.
    const colourOf = async (selector: string) => {
      const { x, y } = await page.waitFor<{ x: number; y: number }>(
        `document.querySelector('${selector}')?.getBoundingClientRect().toJSON()`,
      )
      const shot = join(userDataDir, 'screen.png')
      await page.screenshot(shot)
      const place = { left: Math.round(x) + 12, top: Math.round(y) + 12, width: 1, height: 1 }
      const [red = 0, green = 0, blue = 0] = await sharp(shot).extract(place).raw().toBuffer()
      // Plain red and blue have hardly any green, so a light pixel such as 255, 255, 255 means
      // that neither picture is there.
      return green > 100 ? 'none' : red > blue ? 'red' : 'blue'
    }
    const still = () => colourOf('[data-ui-id="seg-range"] span:nth-of-type(8) img')

    const whole = readFileSync(draw('whole.mkv', 'red', 20))
    const recording = join(userDataDir, 'Recording.mkv')
    // Counts the bytes already in the file. Arguments are evaluated from left to right, so each
    // tick appends the one byte from written to written + 1, and the rest can be added later
    // without a gap or a repeat.
    let written = Math.floor(whole.length / 3)
    writeFileSync(recording, whole.subarray(0, written))
    // It never rests, however long a busy computer takes.
    const recorder = setInterval(() => appendFileSync(recording, whole.subarray(written, ++written)), 200)
    try {
      await page.click('hub-get')
      await page.drop('project-import', [recording])
      // Some length below ten seconds must be shown while bytes are still being added; the full
      // 0:20 is due after the rest is written.
      await expect.poll(length).toMatch(/^0:0[1-9]/)
    } finally {
      clearInterval(recorder)
    }
    appendFileSync(recording, whole.subarray(written))
    await expect.poll(length).toMatch(/^0:20/)
    await expect.poll(still).toBe('red')

    const root = await page.evaluate<string, []>('window.lumaquill.projectsRoot()')
    // A rename puts the finished file in place in one step, so no half-written cut is seen. Length
    // and stills must both follow without another import.
    renameSync(draw('newer.mkv', 'blue', 5), join(root, 'Plumcast', 'Recording', 'source', 'Recording.mkv'))
    await expect.poll(length).toMatch(/^0:05/)
    await expect.poll(still).toBe('blue')
  }))
