// Videos as phones, cameras and recorders write them, in the player of the real application.

import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { withSignedInApp } from '../tools/signedIn'

const seconds = (time: string) => Number(/:([\d.]+)/.exec(time)![1])

test('a video that the browser does not understand plays all the same, and one without a length shows it', () =>
  withSignedInApp(async ({ page, userDataDir }) => {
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
    const time = () => page.text('project-video-time')
    const picture = `document.querySelector('[data-ui-id="project-video-pane-video"] video')?.videoWidth > 0`

    // With its sound alone it would play on before a black picture.
    await open(draw('Camera.mov', '-c:v', 'mjpeg'))
    await page.waitFor(picture, 'the picture of a video that the browser does not understand')
    expect(await time()).toMatch(/ \/ 0:04/)
    await page.click('project-video-toggle')
    await page.waitFor(`document.querySelector('video').currentTime > 0.5`, 'playing')
    expect(seconds(await time())).toBeGreaterThan(0)

    await open(draw('Recording.webm', '-c:v', 'libvpx', '-live', '1'))
    await page.waitFor(`${picture} && document.querySelector('video').duration === Infinity`, 'the recording')
    expect(await time()).toBe('0:00.00 / 0:04.01')
    expect(page.errors).toEqual([])
  }))
