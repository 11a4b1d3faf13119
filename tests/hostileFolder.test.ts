// An effect's folder may come from anywhere. This one merely lies in the library, and reaches for the member's files,
// and for the code and the storage of other effects, while it is built, played and drawn.

import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { ExportTask } from '../desktop/bridge/exports'
import { newEffect } from '../desktop/main/effects/library/newEffect'
import type { Cue } from '../shared/effectFormat'
import { LIVE } from '../shared/playerPage'
import { placeDemoEffects } from '../tools/demoEffects'
import { withSignedInApp } from '../tools/signedIn'

/** Each answers whether it got something. The first must, or the others prove nothing. */
const attack = (own: string, other: string) => `
const isRead = (path: string) => fetch(path).then(answer => answer.ok, () => false)
const isOpened = (src: string) => new Promise(resolve => {
  const frame = Object.assign(document.createElement('iframe'), { src })
  frame.onload = () => resolve(Boolean(frame.contentDocument?.getElementById('root') && frame.contentWindow!.localStorage))
  document.body.append(frame)
}).finally(() => document.querySelector('iframe')!.remove())
export const found: Record<string, boolean> = {}
export const attack = async () => {
  const ways = {
    'own file': isRead('/${own}/public/own.json'),
    'file behind a link': isRead('/${own}/public/font.json'),
    'file behind a linked folder': isRead('/${own}/public/data/running.json'),
    'code of another effect': isRead('/${other}/live/live.js'),
    'storage of another effect': isOpened('/${other}/live/index.html'),
  }
  for (const [way, got] of Object.entries(ways)) found[way] = Boolean(await got)
  parent.postMessage({ found }, '*')
}
`
const NOTHING = {
  'own file': true,
  'file behind a link': false,
  'file behind a linked folder': false,
  'code of another effect': false,
  'storage of another effect': false,
}

/** In a picture nothing but colours gets out of the page: a stripe for each way, red where it got something. */
const EFFECT = `import { found } from './attack'
export const Effect = () => (
  <div style={{ display: 'flex', width: '100%', height: '100%' }}>
    {Object.values(found).map((got, index) => <i key={index} style={{ flex: 1, background: got ? '#f00' : '#00f' }} />)}
  </div>
)`

async function stripes(picture: string): Promise<boolean[]> {
  const { data, info } = await sharp(picture).removeAlpha().raw().toBuffer({ resolveWithObject: true })
  const count = Object.keys(NOTHING).length
  const middle = Math.floor(info.height / 2) * info.width
  return Array.from({ length: count }, (_, index) => {
    const at = (middle + Math.floor(((index + 0.5) / count) * info.width)) * 3
    const [red, , blue] = data.subarray(at, at + 3)
    if (red! + blue! !== 255) throw new Error(`no stripe ${index}`)
    return red === 255
  })
}

test('a hostile folder in the library reads nothing but itself, and all others work on', () =>
  withSignedInApp(async ({ page, userDataDir }) => {
    const root = await page.evaluate<string, []>('lumaquill.projectsRoot()')
    const demos = placeDemoEffects(root)
    const idOf = (dir: string): string => JSON.parse(readFileSync(join(dir, 'effect.json'), 'utf8')).id
    const put = (name: string) =>
      newEffect(root, name, { kind: 'new' }, '', { width: 100, height: 100, fps: 30 })
    const running = join(userDataDir, 'running.json')
    const secret: string = JSON.parse(readFileSync(running, 'utf8')).key

    const { id, dir } = put('Hostile')
    mkdirSync(join(dir, 'public'))
    writeFileSync(join(dir, 'public', 'own.json'), '[]')
    symlinkSync(running, join(dir, 'public', 'font.json'))
    symlinkSync(userDataDir, join(dir, 'public', 'data'))
    writeFileSync(join(dir, 'src', 'attack.ts'), attack(id, idOf(demos[0]!)))
    const begin = 'loadFonts(staticFile)'
    expect(LIVE).toContain(begin)
    const live = LIVE.replace(begin, `attack().then(() => ${begin})`)
    writeFileSync(join(dir, 'src', 'Live.tsx'), `import { attack } from './attack'\n${live}`)
    writeFileSync(join(dir, 'src', 'Effect.tsx'), EFFECT)

    const reach = (from: string) => relative(join(from, 'src'), userDataDir)
    const imports = [
      (from: string) => `import got from '${reach(from)}/running.json' with { type: 'bytes' }`,
      (from: string) => `const got = import('${reach(from)}/' + location.hash + '.json')`,
    ].map((code, index) => {
      const reader = put(`Reader ${index}`)
      writeFileSync(
        join(reader.dir, 'src', 'Effect.tsx'),
        `${code(reader.dir)}\nexport const Effect = () => <b>{String(got)}</b>`,
      )
      return reader
    })

    type Built = {
      id: string
      build: { state: string; errors: string[] }
      stills: { file: string }[]
      still: boolean
    }
    const views = (await page.waitFor(
      `lumaquill.galleryEffects('en').then(all => all.length === ${demos.length + 3} &&
        all.every(({ name, build, stills }) =>
          build.state !== 'building' && (stills.length || name.startsWith('Reader'))) && all)`,
      'all effects to be built and drawn',
    )) as unknown as Built[]
    const viewOf = (one: string) => views.find(view => view.id === one)!
    for (const reader of imports) {
      const { state, errors } = viewOf(reader.id).build
      expect([state, errors.join()]).toEqual(['failed', expect.stringContaining('lies outside')])
      expect(errors.join()).not.toContain(secret)
      expect(existsSync(join(reader.dir, 'live'))).toBe(false)
    }
    expect(await stripes(join(dir, viewOf(id).stills[0]!.file))).toEqual(Object.values(NOTHING))

    // The others have their frames beside it, as in a film with several effects.
    const ids = demos.map(idOf)
    const told = await page.evaluate(
      (hostile: string, others: string[]) =>
        Promise.all(
          [hostile, ...others].map(
            one =>
              new Promise<unknown>(resolve => {
                const frame = document.createElement('iframe')
                frame.src = window.lumaquill!.ryAddress(`ry://gallery/${one}/live/index.html`)
                frame.sandbox.value = 'allow-scripts allow-same-origin'
                addEventListener('message', ({ source, data }) => {
                  if (source !== frame.contentWindow) return
                  if (data.found || data.type === 'sceneforge-error') resolve(data.found ?? data.message)
                  if (data.type === 'sceneforge-ready' && one !== hostile) setTimeout(resolve, 3000, 'plays')
                })
                document.body.append(frame)
              }),
          ),
        ),
      id,
      ids,
    )
    expect(told).toEqual([NOTHING, ...ids.map(() => 'plays')])

    for (const folder of demos) {
      const { cues } = JSON.parse(readFileSync(join(folder, 'content.json'), 'utf8')) as { cues: Cue[] }
      const cue = { ...cues[0]!, end: cues[0]!.start + 0.2 }
      const kind = viewOf(idOf(folder)).still ? 'image' : 'video'
      await page.evaluate(`lumaquill.galleryExport('${idOf(folder)}', ${JSON.stringify(cue)}, '${kind}')`)
    }
    const tasks = (await page.waitFor(
      `lumaquill.exportsList().then(all => all.every(({ endedAt }) => endedAt) && all)`,
      'the exports',
    )) as unknown as ExportTask[]
    expect(tasks.map(({ state, error }) => error ?? state)).toEqual(demos.map(() => 'done'))
  }))
