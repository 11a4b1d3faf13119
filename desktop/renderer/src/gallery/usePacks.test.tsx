// @vitest-environment happy-dom
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import type { EffectView, GalleryRead } from '../../../bridge/effects'
import { fakeBridge, show } from '../state/testPage'
import { reloadGallery } from './store'
import { useLocalLibrary, usePacks } from './usePacks'

/**
 * Ids such as aaaaaaaaaa, of which the page below prints only the first letter.
 */
const [one, two, gone, made] = ['a', 'b', 'c', 'd'].map(id => id.repeat(10)) as [
  string,
  string,
  string,
  string,
]
/**
 * With the fixed stamp, the version alone changes the installed key: 1:s becomes 2:s. The former
 * name ties each view to the effect that is gone.
 */
const view = (id: string, version = '1') =>
  ({
    id,
    name: `Effect ${id[0]}`,
    group: 'Titles',
    version,
    stamp: 's',
    origin: { kind: 'new' },
    keywords: [],
    tags: ['title'],
    description: 'Big',
    kind: '',
    formerly: [`${gone}#old`],
    summary: '',
    unsaved: false,
    holds: [],
    i18n: {},
    stills: [],
    section: '',
  }) as unknown as EffectView
const content = JSON.stringify({ cues: [{ id: 'x', class: 'c', start: 0, end: 1 }] })
const template = JSON.stringify({ effects: [{ class: 'c', name: 'Caption' }] })

const used = [one, two, gone]
function Packs() {
  const { packs, failures } = usePacks(used)
  return [...packs].map(([id, { hash }]) => id[0] + hash).join(' ') + JSON.stringify([...failures])
}
const linked = [gone]
/**
 * Set on each render, so that the test can look at what the hook answered last.
 */
let entries: ReturnType<typeof useLocalLibrary> = []
function Library() {
  entries = useLocalLibrary(linked, [])
  return null
}

test('missing packs are downloaded once, and read again whenever they change', async () => {
  // Stands for the effects on this computer; a download that succeeds adds to it.
  let here = [view(one)]
  const galleryRead = vi.fn(async () => ({ content, template, version: '1' }) as GalleryRead)
  const galleryDownload = vi.fn(async (id: string) => {
    if (id === gone) return { ok: false, error: 'offline' } as const
    here = [...here, view(id)]
    return { ok: true, id } as const
  })
  fakeBridge({
    galleryRead,
    galleryDownload,
    // New objects on each load, so unchanged effects can be recognised only by their content.
    galleryEffects: async () => structuredClone(here),
    api: async () => ({ status: 200, json: { effects: [] } }),
  })
  await show(<Packs />)
  await vi.waitFor(async () => {
    await act(async () => {})
    expect(document.body.textContent).toBe(`a1:s b1:s${JSON.stringify([[gone, 'offline']])}`)
  })
  // Only the first effect gets a new key, so only its files should be read again.
  here = [view(one, '2'), view(two)]
  await act(async () => reloadGallery())
  await vi.waitFor(async () => {
    await act(async () => {})
    expect(document.body.textContent).toContain('a2:s b1:s')
  })
  // One download for b and one for c, whose failure is not tried again on this mount. The three
  // readings are a at 1:s, b at 1:s and a at 2:s.
  expect(galleryDownload).toHaveBeenCalledTimes(2)
  expect(galleryRead).toHaveBeenCalledTimes(3)

  // Whoever comes back finds them at once.
  await show(<Packs />)
  // Checked without waiting: the first render takes the packs from the latest readings, whose keys
  // still match.
  expect(document.body.textContent).toContain('a2:s b1:s')
  expect(galleryRead).toHaveBeenCalledTimes(3)
})

test('effects of this computer join the style library when a result links to them', async () => {
  fakeBridge({
    galleryRead: async () => ({ content, template, version: '1' }) as GalleryRead,
    galleryEffects: async () => [view(made)],
    api: async () => ({ status: 200, json: { effects: [] } }),
  })
  await show(<Library />)
  // The hook only listens to the store, so the test has to start the load itself.
  await act(async () => reloadGallery())
  await vi.waitFor(async () => {
    await act(async () => {})
    expect(entries.length).toBe(1)
  })
  // The link names the effect that is gone, and this one is found through its former name. The
  // note is the description because there are no keywords, and the size is what entryOf falls back
  // to without canvas numbers.
  expect(entries[0]).toMatchObject({
    folder: `fx:${made}`,
    set: 'Titles',
    classes: {
      c: {
        kind: 'regular',
        note: 'Big',
        tags: ['标题'],
        formerly: [`fx:${gone}#old`],
        effect: { pack: made, index: 0, width: 1080, height: 1920 },
      },
    },
  })
})
