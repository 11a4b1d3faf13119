// The page's one record of effects: those on this computer and those that the server offers. Files come through the
// bridge; nothing here touches the disk.
import type { EffectView, RemoveAnswer } from '../../../bridge/effects'
import { api } from '../state/api'
import { getState, openProject, setState, type Tab } from '../state/appState'
import { bridge } from '../state/bridge'
import { createStore } from '../state/createStore'
import { readKept, writeKept } from '../state/kept'
import { langNow, useLang } from '../state/lang'
import { onForgotten } from '../state/member'
import {
  type CollectionEffect,
  collectionEffects,
  type GalleryItem,
  itemOf,
  itemsOf,
  sectionOf,
} from './items'

export type GalleryStore = {
  loaded: boolean
  /** Whether the server answered the last load. */
  online: boolean
  server: readonly CollectionEffect[]
  installed: readonly EffectView[]
  /** The downloads that this page started, from 0 to 1. */
  progress: ReadonlyMap<string, number>
  /** What is open on the gallery page. */
  view: { pack: string; cls: string | null } | null
  /** What the gallery page is to open, and what it is to pick. */
  wanted: string | null
  wantedPicks: readonly string[]
  fresh: ReadonlySet<string>
  /** Left out of the lists for as long as moving them to the Trash can be undone. */
  hidden: ReadonlySet<string>
}

/** Every saved effect that was ever here, and those of them that the member has not looked at. */
const KNOWN_KEY = 'lumaquill.effects.known'
const FRESH_KEY = 'lumaquill.effects.fresh'

function readIds(key: string): string[] | null {
  const ids = readKept(key)
  return Array.isArray(ids) ? ids.filter(id => typeof id === 'string') : null
}

const store = createStore<GalleryStore>({
  loaded: false,
  online: true,
  server: [],
  installed: [],
  progress: new Map(),
  view: null,
  wanted: null,
  wantedPicks: [],
  fresh: new Set(readIds(FRESH_KEY)),
  hidden: new Set(),
})
export const getGallery = store.get
export const useGallery = store.use

// Loading

/** How long the effects on this computer wait for a server that does not answer. */
const PATIENCE_MS = 2500
/** Events come in storms: every build and every drawn still sends one. */
const EVENT_GAP_MS = 300

let loading: Promise<void> | null = null
let next: Promise<void> | null = null
let loads = 0
/** Outlives its load when the server is slow: a silent server is not asked a second time. */
let asked: Promise<CollectionEffect[] | null> | null = null

/**
 * Resolves when the store holds lists that were asked for after this call. One load runs at a time and at most one
 * waits, so that an older answer never replaces a newer one.
 */
export function loadGallery(): Promise<void> {
  if (!loading) {
    loading = load().finally(() => {
      loading = null
    })
    return loading
  }
  next ??= loading
    .catch(() => {})
    .then(() => {
      next = null
      return loadGallery()
    })
  return next
}

// The next member starts without the lists of the one before, also while the server does not answer.
onForgotten(() => {
  loads++
  asked = null
  store.set({ loaded: false, online: true, server: [] })
})

async function load() {
  const turn = ++loads
  asked ??= api('GET', '/api/effects')
    .then(
      ({ effects }) => collectionEffects(effects),
      () => null,
    )
    .finally(() => {
      asked = null
    })
  const asking = asked
  const installed = await bridge().galleryEffects(langNow())
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<'late'>(resolve => {
    timer = setTimeout(resolve, PATIENCE_MS, 'late')
  })
  const answer = await Promise.race([asking, late])
  clearTimeout(timer)
  if (turn !== loads) return

  store.set(({ server, installed: before, fresh, view }) => ({
    fresh: freshAfter(installed, fresh, view?.pack ?? null),
    loaded: true,
    online: answer !== null && answer !== 'late',
    server: answer === null || answer === 'late' ? server : unchangedKept(server, answer),
    installed: unchangedKept(before, installed),
  }))
  if (answer !== 'late') return
  void asking.then(list => {
    if (list && turn === loads)
      store.set(({ server }) => ({ online: true, server: unchangedKept(server, list) }))
  })
}

/** The new list with the old entries where nothing about them changed, so that nothing is drawn again for them. */
function unchangedKept<Entry extends { id: string }>(before: readonly Entry[], after: readonly Entry[]) {
  const known = new Map(before.map(entry => [entry.id, entry]))
  const list = after.map(entry => {
    const old = known.get(entry.id)
    return old && JSON.stringify(old) === JSON.stringify(entry) ? old : entry
  })
  return list.length === before.length && list.every((entry, index) => entry === before[index])
    ? before
    : list
}

/** The marks of new effects. Nothing is new on a computer that lists its effects for the first time. */
function freshAfter(
  installed: readonly Pick<EffectView, 'id' | 'unsaved' | 'origin'>[],
  fresh: ReadonlySet<string>,
  shown: string | null,
): ReadonlySet<string> {
  const known = readIds(KNOWN_KEY)
  const knownSet = new Set(known)
  const mine = installed.filter(({ unsaved }) => !unsaved)
  const here = new Set(mine.map(({ id }) => id))
  const marked = new Set([...fresh, ...(readIds(FRESH_KEY) ?? [])].filter(id => here.has(id)))
  if (known) {
    for (const { id, origin } of mine) if (!knownSet.has(id) && origin.kind !== 'library') marked.add(id)
  }
  if (shown) marked.delete(shown)
  writeKept(KNOWN_KEY, [...new Set([...knownSet, ...here])])
  writeKept(FRESH_KEY, [...marked])
  return marked.size === fresh.size && [...marked].every(id => fresh.has(id)) ? fresh : marked
}

export const reloadGallery = () => void loadGallery().catch(() => {})

/** Loads anew whenever effects change on this computer. */
export function watchEffects(): () => void {
  let lastMs = Number.NEGATIVE_INFINITY
  let timer: ReturnType<typeof setTimeout> | undefined
  const reload = () => {
    timer = undefined
    lastMs = performance.now()
    reloadGallery()
  }
  const stop = bridge().onEffectsChanged(() => {
    const waitMs = lastMs + EVENT_GAP_MS - performance.now()
    if (waitMs <= 0) reload()
    else timer ??= setTimeout(reload, waitMs)
  })
  return () => {
    clearTimeout(timer)
    stop()
  }
}

// Downloads and changes

const withProgress = (id: string, progress: number | null) =>
  store.set(({ progress: now }) => {
    const progresses = new Map(now)
    if (progress === null) progresses.delete(id)
    else progresses.set(id, progress)
    return { progress: progresses }
  })

/** An event may arrive after its download has ended. */
export const watchDownloads = (): (() => void) =>
  bridge().onGalleryDownloadProgress(({ id, progress }) => {
    if (store.get().progress.has(id)) withProgress(id, progress)
  })

export async function downloadEffect(id: string): Promise<{ id: string | null; failure: string | null }> {
  if (store.get().progress.has(id)) return { id: null, failure: null }
  withProgress(id, 0)
  try {
    const answer = await bridge().galleryDownload(id)
    await loadGallery()
    if (answer.ok) return { id: answer.id, failure: null }
    return { id: null, failure: answer.error === 'cancelled' ? null : answer.error }
  } finally {
    withProgress(id, null)
  }
}

/** Answers the last failure. */
export async function downloadGroup(items: readonly GalleryItem[]): Promise<string | null> {
  let last: string | null = null
  for (const { id, installed } of items) {
    if (!installed) last = (await downloadEffect(id)).failure ?? last
  }
  return last
}

export const cancelDownload = (id: string) => void bridge().galleryCancelDownload(id)

export async function copyEffect(id: string) {
  const copy = await bridge().galleryCopy(id)
  await loadGallery()
  return copy
}

/** Moves them to the Trash. All are sent at once: the page may be gone in a moment. */
export async function removeEffects(ids: readonly string[]): Promise<RemoveAnswer[]> {
  const answers = await Promise.all(
    ids.map(id =>
      bridge()
        .galleryRemove(id)
        .catch((): RemoveAnswer => 'failed'),
    ),
  )
  await loadGallery()
  return answers
}

export const hideEffects = (ids: readonly string[], hide: boolean) =>
  store.set(({ hidden }) => ({
    hidden: new Set(hide ? [...hidden, ...ids] : [...hidden].filter(id => !ids.includes(id))),
  }))

// To and from the gallery page

export const isEffectTab = (tab: Tab) => tab === 'explore' || tab === 'mine'

export function setView(pack: string | null, cls: string | null) {
  const { view, fresh } = store.get()
  if (pack !== null && fresh.has(pack)) {
    const rest = new Set(fresh)
    rest.delete(pack)
    writeKept(FRESH_KEY, [...rest])
    store.set({ fresh: rest })
  }
  if (view?.pack !== pack || view?.cls !== cls) store.set({ view: pack === null ? null : { pack, cls } })
}

/** Opens an effect on the gallery page; one that its project has not handed over yet, in its project. */
export function showPack(id: string) {
  const gallery = store.get()
  const view = gallery.installed.find(effect => effect.id === id)
  if (view?.unsaved && view.origin.kind === 'made') return openProject(view.origin.project)
  const item = itemOf(gallery, id)
  store.set({ wanted: id })
  setState(({ section }) => ({
    tab: item && !item.installed ? 'explore' : 'mine',
    section: section === 'all' ? 'all' : sectionOf(item?.section),
  }))
}

/** Opens My Effects with these effects picked. */
export function showMine(ids: readonly string[]) {
  if (ids.length < 2) {
    if (ids[0]) showPack(ids[0])
    return
  }
  store.set({ wantedPicks: ids })
  const { section } = getState()
  const isThere = ids.every(id => itemOf(store.get(), id)?.section === section)
  setState({ tab: 'mine', section: isThere ? section : 'all' })
}

export const wantedPack = () => store.get().wanted
export const clearWantedPack = () => store.set({ wanted: null })
export const wantedPicks = () => store.get().wantedPicks
export const clearWantedPicks = () => {
  if (store.get().wantedPicks.length > 0) store.set({ wantedPicks: [] })
}

/** A function that says a text of an effect in the language of the interface. */
export function useEffectWords(): (pack: string | null | undefined, text: string) => string {
  useLang()
  // The lists are made once for all who ask.
  const items = useGallery(itemsOf)
  return (pack, text) => {
    const item = pack && items.length > 0 ? itemOf(store.get(), pack) : undefined
    if (!item) return text
    const shown = item.say(text)
    return shown !== text || item.title === item.name ? shown : item.title
  }
}
