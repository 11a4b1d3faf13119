/*
 * Takes each demo effect from its folder through the build to the drawn picture. Folders are
 * placed in a temporary root, built one after the other, served under the id from their
 * effect.json and opened in a page of their own, where every cue from content.json is posted and
 * photographed. The order matters: an effect is built before it is served, and the error listener
 * is in place before the first cue.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { readJson } from '../desktop/main/base/jsonFiles'
import { type Cue, type EffectTemplate, isCue, metaOf, stillFrame } from '../shared/effectFormat'
import { createEffectBuild } from '../shared/node/effectBuild'
import { standardOf } from '../shared/vocabulary'
import { repoDir } from '../tools/build'
import { placeDemoEffects } from '../tools/demoEffects'
import { startEffectPages } from './effectPages'

test('every effect of the development server can be found, builds, and draws each of its cues', async () => {
  const root = mkdtempSync(join(tmpdir(), 'demo-'))
  const { buildEffectFolder } = createEffectBuild(repoDir)
  const pages = await startEffectPages()
  try {
    const folders = placeDemoEffects(root)
    expect(folders).toHaveLength(8)
    for (const folder of folders) {
      const name = basename(folder)
      const meta = metaOf(readJson(join(folder, 'effect.json')))!
      const { canvas, still = false } = readJson(join(folder, 'template.json')) as EffectTemplate
      const { cues } = readJson(join(folder, 'content.json')) as { cues: Cue[] }
      expect(standardOf(meta.keywords!).length, name).toBeGreaterThan(2)
      expect(await buildEffectFolder(folder, meta.id), name).toEqual({ ok: true, errors: [] })

      pages.serve(meta.id, folder)
      // A quarter of the canvas in each direction is enough for the alpha figures below and keeps
      // the pictures small.
      const page = await pages.open(`/${meta.id}/live/index.html?export`, canvas.width / 4, canvas.height / 4)
      await page.evaluate(`window.failures = []
        addEventListener('message', ({ data }) => data.type === 'sceneforge-error' && failures.push(data.message))`)
      // The player comes up some time after the page has loaded, so the page looks every 20 ms
      // until there is one to seek in.
      await page.evaluate(`new Promise(resolve => {
        const look = () => (window.__lq?.player.current ? resolve() : setTimeout(look, 20))
        look()
      })`)
      for (const cue of cues) {
        expect(isCue(cue), name).toBe(true)
        // The cue's length goes in as frames: two seconds at 30 frames a second would be 60.
        const frame = stillFrame((cue.end - cue.start) * canvas.fps, canvas.fps, still)
        // A message is delivered later than it is posted, so the seek waits for a timer turn; two
        // animation frames then give the browser time to paint before the picture is taken.
        await page.evaluate(`postMessage({ type: 'sceneforge-cue', cue: ${JSON.stringify(cue)} }),
          new Promise(resolve => setTimeout(resolve))
            .then(() => __lq.player.current.seekTo(${frame}))
            .then(() => new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve))))`)
        const { channels } = await sharp(await page.picture()).stats()
        // Channel 3 is alpha. A maximum of 255 means at least one fully opaque pixel; a mean under
        // 100 means the picture as a whole stays less than about 40 percent opaque.
        expect(channels[3]!.max, `${name} ${cue.id} shows something`).toBe(255)
        expect(channels[3]!.mean, `${name} ${cue.id} leaves the video to be seen`).toBeLessThan(100)
      }
      expect(await page.evaluate('failures'), name).toEqual([])
      await page.close()
    }
  } finally {
    // Runs after a failed expectation too, so neither the pages nor the folder outlive the test.
    await pages.close()
    rmSync(root, { recursive: true })
  }
})
