// Videos as phones, cameras and recorders write them, in the player of the real application.

import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { withSignedInApp } from '../tools/signedIn'

// The names of dropped files get lost in a browser whose language setting is not installed.
const env = { LANG: 'xx_XX.UTF-8', LC_ALL: '' }

test('a video that the browser does not understand plays all the same, and one without a length shows it', () =>
  withSignedInApp(
    async ({ page, userDataDir }) => {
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
      const video = `document.querySelector('[data-ui-id="project-video-pane-video"] video')`
      const time = `document.querySelector('[data-ui-id="project-video-time"]')?.textContent`

      await open(draw('50% & "家" #1.webm', '-c:v', 'libvpx', '-live', '1'))
      await page.waitFor(`/ 0:04/.test(${time})`, 'its length')

      // The browser would play its sound alone, before a black picture.
      await open(draw('Camera.mov', '-c:v', 'mjpeg'))
      await page.waitFor(`${video}?.src.includes('/copy?') && ${video}.videoWidth > 0`, 'its picture')
      await page.click('project-video-toggle')
      await page.waitFor(`${video}.currentTime > 0.5 && /^0:0[^0]|^0:00\\.[^0]/.test(${time})`, 'playing')
      await expect.poll(() => page.errors).toEqual([])
    },
    { env },
  ))
