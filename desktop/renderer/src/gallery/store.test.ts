// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import type { Bridge } from '../../../bridge/contract'
import type { EffectView } from '../../../bridge/effects'
import { readKept } from '../state/kept'
import { fakeBridge } from '../state/testPage'
import type { GalleryItem } from './items'

/**
 * The one-letter id is repeated to ten characters, while the name keeps the single letter. `own`
 * comes last and overrides the defaults.
 */
const view = (id: string, own: Partial<EffectView> = {}): EffectView => ({
  id: id.repeat(10),
  name: `Effect ${id}`,
  group: '',
  cls: 'c',
  typeName: '',
  keywords: [],
  description: '',
  tags: [],
  holds: [],
  kind: '',
  section: '',
  i18n: {},
  formerly: [],
  folder: '',
  origin: { kind: 'new' },
  unfinished: false,
  unsaved: false,
  changed: false,
  source: true,
  summary: '',
  still: false,
  effects: 1,
  cues: 1,
  version: '1',
  stamp: '1',
  problems: [],
  build: { state: 'ok', errors: [] },
  stills: [],
  createdAt: 1,
  legacy: false,
  ...own,
})
/**
 * An entry as the server sends it, before it is read: most fields are absent, so these tests also
 * go through the fallbacks.
 */
const offer = (id: string, own: object = {}) => ({
  id: id.repeat(10),
  name: `Offer ${id}`,
  path: `Titles/Offer ${id}`,
  hash: 'h'.repeat(40),
  ...own,
})
/**
 * Shortens each id to its first letter, so a whole list and its order compare as one text such as
 * 'bcde'.
 */
const ids = (items: readonly { id: string }[]) => items.map(({ id }) => id[0]).join('')

/**
 * The fake bridge reads these three at the moment of a call. A test changes them and loads again
 * to play a change on the computer or the server.
 */
let here: EffectView[]
let onServer: object[]
let reachable: boolean
const galleryEffects = vi.fn<Bridge['galleryEffects']>()
const galleryDownload = vi.fn<Bridge['galleryDownload']>()
let tellChanged = () => {}
// The page's stores begin anew with every test.
let store: typeof import('./store')
let itemsOf: typeof import('./items').itemsOf
let collectionItems: typeof import('./items').collectionItems
let named: typeof import('./items').named
let getState: typeof import('../state/appState').getState
let setState: typeof import('../state/appState').setState

beforeEach(async () => {
  // Must come before the imports below, which otherwise return modules that still hold the last
  // test's lists. Storage is emptied for the same reason, as the stores may read it when they
  // start.
  vi.resetModules()
  localStorage.clear()
  here = []
  onServer = []
  reachable = true
  // A clone for each load, so no object is the same as before by itself. Whatever stays identical
  // in the tests below was kept by the code under test.
  galleryEffects.mockReset().mockImplementation(async () => structuredClone(here))
  galleryDownload.mockReset().mockResolvedValue({ ok: false, error: 'offline' })
  fakeBridge({
    galleryEffects,
    galleryDownload,
    api: async () => (reachable ? { status: 200, json: { effects: onServer } } : { status: 0, json: {} }),
    // Holds on to the listener, so that a test can report changes itself.
    onEffectsChanged: listener => {
      tellChanged = () => listener({ ids: [] })
      return () => {}
    },
  })
  // Imported only once the bridge stands. All come after the same reset, so they share one state
  // with each other.
  store = await import('./store')
  ;({ itemsOf, collectionItems, named } = await import('./items'))
  ;({ getState, setState } = await import('../state/appState'))
})

test('only what was made here after the first load is new, until it is looked at', async () => {
  here = [view('a')]
  // The first load sets the baseline: 'a' was there already and is never new.
  await store.loadGallery()
  here = [
    view('a'),
    view('b', { origin: { kind: 'made', project: 'p' }, unsaved: true }),
    view('c', { origin: { kind: 'copy', from: 'a', name: '' } }),
    view('d', { origin: { kind: 'library', pack: 'd'.repeat(10), hash: '' } }),
  ]
  await store.loadGallery()
  const fresh = () => ids([...store.getGallery().fresh].map(id => ({ id })))
  // Of the three that were added, 'b' is not saved yet and 'd' was downloaded, which leaves the
  // copy 'c'.
  expect(fresh()).toBe('c')
  // Once saved, 'b' counts as new too, and joins behind 'c'.
  here[1]!.unsaved = false
  await store.loadGallery()
  expect(fresh()).toBe('cb')
  store.setView('c'.repeat(10), null)
  await store.loadGallery()
  expect(fresh()).toBe('b')
  // The mark is stored as well, with the full ids.
  expect(readKept('lumaquill.effects.fresh')).toEqual(['b'.repeat(10)])
})

test('every caller gets lists asked for after its call, and storms of them few loads', async () => {
  let answer = (_list: EffectView[]) => {}
  // Only the first load is held open until `answer` is called; those after it get the usual reply.
  galleryEffects.mockReturnValueOnce(
    new Promise(resolve => {
      answer = resolve
    }),
  )
  const first = store.loadGallery()
  const later = [store.loadGallery(), store.loadGallery(), store.loadGallery()]
  // Changed before the first load is answered, so that the two replies differ and show which load
  // a caller got.
  here = [view('b')]
  answer([view('a'), view('b')])
  await first
  expect(ids(store.getGallery().installed)).toBe('ab')
  // The three callers that came during the first load share a single second one, hence two
  // requests for four calls. The first reply would not do for them, since it was asked for before
  // they called.
  await Promise.all(later)
  expect(ids(store.getGallery().installed)).toBe('b')
  expect(galleryEffects).toHaveBeenCalledTimes(2)

  vi.useFakeTimers()
  galleryEffects.mockClear()
  const stop = store.watchEffects()
  // A hundred events, 10 ms apart, make one second of steady changes; at most five loads may come
  // of it.
  for (let event = 0; event < 100; event++) {
    tellChanged()
    await vi.advanceTimersByTimeAsync(10)
  }
  stop()
  vi.useRealTimers()
  expect(galleryEffects.mock.calls.length).toBeLessThan(6)
})

test('without the server its last list stays, though not for the next member', async () => {
  // The second entry has no valid id and never reaches the list.
  onServer = [offer('a'), { id: 'no id' }]
  await store.loadGallery()
  reachable = false
  await store.loadGallery()
  // The failed request leaves the last list in place and only turns `online` off.
  expect(store.getGallery()).toMatchObject({ loaded: true, online: false, server: [{ id: 'aaaaaaaaaa' }] })
  // Imported here and not at the top, so that it works on the same fresh modules as the store.
  const { forgetMember } = await import('../state/member')
  forgetMember(null)
  await store.loadGallery()
  expect(store.getGallery()).toMatchObject({ loaded: true, online: false, server: [] })
})

test('what has not changed stays the very same, so that nothing is drawn for it', async () => {
  here = [view('a'), view('b')]
  onServer = [offer('c')]
  await store.loadGallery()
  const before = itemsOf(store.getGallery())
  await store.loadGallery()
  // The very same array, although the bridge handed over new clones.
  expect(itemsOf(store.getGallery())).toBe(before)
  here[1]!.version = '2'
  await store.loadGallery()
  const after = itemsOf(store.getGallery())
  // Only 'b' has a new version, so only its item is made anew; 'a' and the offer 'c' keep theirs.
  expect(after.map((item, index) => item === before[index])).toEqual([true, false, true])
})

test('one list of what is here and what is offered', async () => {
  setState({ lang: 'zh' })
  // The pack has the id of the effect itself, which makes 'c' an unchanged download that may use
  // what the server knows about it.
  const library = { kind: 'library', pack: 'c'.repeat(10), hash: '' } as const
  here = [
    view('a', { unsaved: true, origin: { kind: 'made', project: 'p' } }),
    view('b', { keywords: ['可爱'], i18n: { zh: { 'Effect b': '乙' } } }),
    view('c', { origin: library }),
  ]
  onServer = [
    offer('a'),
    offer('e', { path: 'Zoo/E' }),
    offer('d', { path: '/D' }),
    offer('c', { section: 'subtitle', keywords: ['title'], i18n: { zh: { 'Effect c': '丙' } }, cover: true }),
  ]
  await store.loadGallery()
  const items = itemsOf(store.getGallery())
  // The unsaved 'a' is missing, and its offer does not step in for it. Installed effects come
  // first, then the offers by folder: '/D' before 'Zoo/E'.
  expect(ids(items)).toBe('bcde')
  expect(items[0]).toMatchObject({ title: '乙', tags: ['可爱'], section: 'special', listed: false })
  expect(items[0]!.search).toContain('cute')
  // The local 'c' has no keywords, section or translation, so all of this comes from the server's
  // entry.
  expect(items[1]).toMatchObject({ title: '丙', tags: ['标题'], section: 'subtitle', cover: true })
  expect([items[2]!.folder, items[3]!.folder]).toEqual([null, 'Zoo'])
  // The server lists a, e, d, c; without an item for 'a' that leaves 'edc'.
  expect(ids(collectionItems(items, store.getGallery().server))).toBe('edc')

  store.hideEffects(['c'.repeat(10)], true)
  // Hiding the installed 'c' must not bring up its offer instead.
  expect(ids(itemsOf(store.getGallery()))).toBe('bde')
  setState({ lang: 'en' })
  expect(itemsOf(store.getGallery())[0]!.title).toBe('Effect b')
})

test('a download runs once, ends without a trace and tells the last failure of many', async () => {
  const [one, two] = ['a'.repeat(10), 'b'.repeat(10)]
  // Deliberately not awaited, so that the second call meets a download still under way. That call
  // returns at once with neither an id nor a failure and sends no request.
  const running = store.downloadEffect(one)
  expect(await store.downloadEffect(one)).toEqual({ id: null, failure: null })
  expect(galleryDownload).toHaveBeenCalledTimes(1)
  expect(await running).toEqual({ id: null, failure: 'offline' })
  expect(store.getGallery().progress.size).toBe(0)

  // The replies in order: a failure, a cancelled download, a success. Cancelling is no failure,
  // and neither it nor the success wipes out 'broken'.
  galleryDownload
    .mockResolvedValueOnce({ ok: false, error: 'broken' })
    .mockResolvedValueOnce({ ok: false, error: 'cancelled' })
    .mockResolvedValueOnce({ ok: true, id: two })
  const items = [one, two, one].map(id => ({ id, installed: false }) as GalleryItem)
  expect(await store.downloadGroup(items)).toBe('broken')
})

test('other screens open effects here', async () => {
  here = [
    view('a', { unsaved: true, origin: { kind: 'made', project: 'p_1' } }),
    view('b', { section: 'subtitle' }),
    view('c', { section: 'special' }),
  ]
  onServer = [offer('d')]
  await store.loadGallery()
  const { showPack, showMine } = store
  const long = (id: string) => id.repeat(10)

  // An unsaved effect is not in My Effects, so its project is opened.
  showPack(long('a'))
  expect(getState()).toMatchObject({ tab: 'project', project: 'p_1' })
  // Set to the other section first, so that the next step has to switch it.
  setState({ section: 'special' })
  showPack(long('b'))
  expect(getState()).toMatchObject({ tab: 'mine', section: 'subtitle' })
  // Only the server has 'd', so it opens in Explore.
  showPack(long('d'))
  expect(getState()).toMatchObject({ tab: 'explore', section: 'special' })
  expect(store.wantedPack()).toBe(long('d'))
  showMine([long('b'), long('c')])
  // The two lie in different sections, and only 'all' shows both.
  expect(getState()).toMatchObject({ tab: 'mine', section: 'all' })
  expect(store.wantedPicks().length).toBe(2)
})

test.each([
  ['Titles/Pop', 'Titles', 'Pop'],
  ['Pop', null, 'Pop'],
  ['/Pop', null, 'Pop'],
])('%s', (path, folder, name) => expect(named(path)).toEqual({ folder, name }))
