// One list of effects for every screen: what is installed on this computer and what the server's collection offers
// beside it, in the language of the interface.

import { EFFECT_ID, type EffectSection } from '../../../../shared/effectFormat'
import { asList, asString, isNumber, isRecord } from '../../../../shared/narrow'
import type { Preview } from '../../../../shared/server/collection'
import { textOrder } from '../../../../shared/textOrder'
import { type Language, standardIn, standardOf } from '../../../../shared/vocabulary'
import type { EffectView } from '../../../bridge/effects'
import { wordsOfEffect } from '../effects/effectWords'
import { stringsIn } from '../player/pack'
import { langNow } from '../state/lang'

/**
 * Anything but exactly 'subtitle', an empty or missing value included, counts as 'special', so an
 * effect always lands in one of the two sections.
 */
export const sectionOf = (value: unknown): EffectSection => (value === 'subtitle' ? 'subtitle' : 'special')

/** An effect of the server's collection. */
export type CollectionEffect = {
  id: string
  name: string
  path: string
  group: string
  section: string
  summary: string
  still: boolean
  effects: number
  cues: number
  sizeBytes: number
  cover: boolean
  hash: string
  previews: Preview[]
  i18n: unknown
  createdAt: number
  keywords: string[]
  tags: string[]
  description: string
  holds: string[]
}

export type GalleryItem = {
  id: string
  name: string
  /** The name in the language of the interface. */
  title: string
  tags: string[]
  /** Everything that a search looks through, in lower case. */
  search: string
  say: (text: string) => string
  folder: string | null
  group: string
  section: EffectSection
  summary: string
  still: boolean
  effects: number
  cues: number
  /**
   * In bytes for an effect that only the server has; 0 for an installed one.
   */
  size: number
  cover: boolean
  hash: string
  previews: Preview[]
  /** The server's collection has it. */
  listed: boolean
  installed: boolean
  /**
   * The installed effect behind the item, null when only the server has it.
   */
  local: EffectView | null
  createdAt: number
}

/** The server's list, without the entries that nobody could open. */
export const collectionEffects = (list: unknown): CollectionEffect[] =>
  asList(list).flatMap(raw => {
    // Only a bad id costs an entry its place. Other fields that are missing or of the wrong kind
    // fall back to an empty text, 0, false or an empty list, so the code behind this needs no
    // further checks.
    if (!isRecord(raw) || typeof raw.id !== 'string' || !EFFECT_ID.test(raw.id)) return []
    const number = (value: unknown) => (isNumber(value) ? value : 0)
    return {
      id: raw.id,
      name: asString(raw.name),
      path: asString(raw.path),
      group: asString(raw.group),
      section: asString(raw.section),
      summary: asString(raw.summary),
      still: raw.still === true,
      effects: number(raw.effects),
      cues: number(raw.cues),
      sizeBytes: number(raw.size),
      cover: raw.cover === true,
      hash: asString(raw.hash),
      previews: asList(raw.previews)
        .filter(isRecord)
        .map(preview => ({
          class: asString(preview.class),
          name: asString(preview.name),
          count: number(preview.count),
          width: number(preview.width),
          height: number(preview.height),
          clip: preview.clip === true,
        })),
      i18n: raw.i18n,
      createdAt: number(raw.createdAt),
      keywords: stringsIn(raw.keywords),
      tags: stringsIn(raw.tags),
      description: asString(raw.description),
      holds: stringsIn(raw.holds),
    }
  })

const lastPart = (path: string) => path.slice(path.lastIndexOf('/') + 1)
/**
 * 'Titles/Pop' gives folder 'Titles' and name 'Pop'. Without a slash `lastIndexOf` is -1: the name
 * then starts at 0, and `Math.max` keeps the folder's end from becoming -1, which would cut off
 * just the last letter. An empty folder, as in '/Pop', becomes null.
 */
export const named = (path: string): { name: string; folder: string | null } => ({
  name: lastPart(path),
  folder: path.slice(0, Math.max(0, path.lastIndexOf('/'))) || null,
})

/**
 * Part of the hash goes into the address, so a picture gets a new address when those twelve
 * characters change.
 */
const versionOf = (hash: string) => `?v=${hash.slice(0, 12)}`
export const coverUrl = ({ id, hash }: Pick<GalleryItem, 'id' | 'hash'>) =>
  `ry://effect-cover/${id}${versionOf(hash)}`
export const previewUrl = (pack: string, index: number, hash: string) =>
  `ry://effect-preview/${pack}/${index}${versionOf(hash)}`

/** The first of the tables that has the text in the language says how it is shown. */
const sayIn =
  (language: Language, tables: readonly unknown[]) =>
  (text: string): string => {
    for (const table of tables) {
      const texts = isRecord(table) ? table[language] : undefined
      // `Object.hasOwn` keeps a text such as "constructor" from finding what every object
      // inherits. An empty translation counts as none, and the next table is asked.
      const shown = isRecord(texts) && Object.hasOwn(texts, text) ? asString(texts[text]) : ''
      if (shown) return shown
    }
    return text
  }

type Said = { keywords: string[]; tags: string[]; holds: string[]; description: string }

/**
 * The name is passed apart from `source`, because an installed effect may take its words from the
 * server's entry while it keeps its own name.
 */
function saidOf(name: string, source: Said, language: Language, tables: readonly unknown[]) {
  const say = sayIn(language, tables)
  const sayEnglish = sayIn('en', tables)
  const words = wordsOfEffect(source)
  // Names and words go in both as written and in English, and the name in Chinese too, whatever
  // the language of the interface. An effect with the keyword '可爱' is therefore also found by
  // "cute".
  const search = [
    name,
    sayIn('zh', tables)(name),
    sayEnglish(name),
    ...words,
    ...words.map(word => standardIn('en', word) ?? sayEnglish(word)),
    ...source.holds,
    source.description,
  ]
  return {
    name,
    title: say(name),
    tags: standardOf(words).map(word => standardIn(language, word) ?? word),
    search: search.join(' ').toLowerCase(),
    say,
  }
}

function installedItem(
  view: EffectView,
  /** The server's effect of the same id, and the one that this was downloaded from. */
  listed: CollectionEffect | undefined,
  pack: CollectionEffect | undefined,
  language: Language,
): GalleryItem {
  const { origin } = view
  // Only an unchanged download that still has the id of its pack may borrow the server's cover,
  // previews and words. A changed effect, or one under another id, would otherwise be shown with
  // pictures that are not its own.
  const asOnServer =
    origin.kind === 'library' && origin.pack === view.id && !view.changed ? listed : undefined
  // The server's words replace the local ones only if the effect has no keywords of its own, and
  // then only if the server has keywords or the effect yields no words at all. With no keywords on
  // either side, words found in the local effect stay.
  const serverSaysMore =
    asOnServer !== undefined &&
    view.keywords.length === 0 &&
    (asOnServer.keywords.length > 0 || wordsOfEffect(view).length === 0)
  // The effect's own translations come first, since the first table with a text wins. The pack's
  // table fills the gaps, even for an effect that was changed after its download.
  const tables = [view.i18n, ...(pack ? [pack.i18n] : [])]
  return {
    ...saidOf(view.name, serverSaysMore ? asOnServer : view, language, tables),
    id: view.id,
    folder: null,
    group: view.group,
    section: sectionOf(view.section || pack?.section),
    summary: view.summary,
    still: view.still,
    effects: view.effects,
    cues: view.cues,
    size: 0,
    cover: asOnServer?.cover ?? false,
    hash: listed?.hash ?? view.version,
    previews: asOnServer?.previews ?? [],
    listed: listed !== undefined,
    installed: true,
    local: view,
    createdAt: view.createdAt,
  }
}

const serverItem = (entry: CollectionEffect, language: Language): GalleryItem => ({
  ...saidOf(entry.name, entry, language, [entry.i18n]),
  id: entry.id,
  folder: named(entry.path).folder,
  group: lastPart(entry.group),
  section: sectionOf(entry.section),
  summary: entry.summary,
  still: entry.still,
  effects: entry.effects,
  cues: entry.cues,
  size: entry.sizeBytes,
  cover: entry.cover,
  hash: entry.hash,
  previews: entry.previews,
  listed: true,
  installed: false,
  local: null,
  createdAt: entry.createdAt,
})

type Sources = {
  server: readonly CollectionEffect[]
  installed: readonly EffectView[]
  hidden: ReadonlySet<string>
}
type Made = Sources & { language: Language; items: GalleryItem[]; byId: Map<string, GalleryItem> }

// Every card, every word of the chat and every menu asks, so the last list is kept, and so is each item: an effect
// that has not changed keeps its very item, and its card is not drawn again.
let made: Made | null = null
/**
 * Keyed by the effect object itself, so an item can be freed together with its source. Reuse
 * depends on the same object coming in again: an equal copy gets a new item.
 */
const kept = new WeakMap<object, { of: readonly unknown[]; item: GalleryItem }>()

function keptItem(source: object, of: readonly unknown[], make: () => GalleryItem): GalleryItem {
  const known = kept.get(source)
  // The parts are compared by identity and position, so `of` must name everything besides the
  // source that `make` reads, in the same order at each call. A part left out would keep an
  // outdated item alive.
  if (known?.of.every((part, index) => part === of[index])) return known.item
  const item = make()
  kept.set(source, { of, item })
  return item
}

/** "Title 3" comes before "Title 29". */
export const compareTexts = textOrder(undefined, { numeric: true })

function madeOf({ server, installed, hidden }: Sources): Made {
  // The language is not among the sources, so it is read here and compared with them; a switch of
  // language alone makes a new list.
  const language = langNow()
  // Compares by identity: a list or set that was changed in place would bring back the old items.
  // Whoever changes one has to pass a new one.
  if (
    made?.server === server &&
    made.installed === installed &&
    made.hidden === hidden &&
    made.language === language
  ) {
    return made
  }
  const entries = new Map(server.map(entry => [entry.id, entry]))
  // Taken from all installed effects, before the unsaved and the hidden ones are filtered out.
  // Otherwise the server's offer with the same id would appear in place of an effect that was just
  // hidden.
  const here = new Set(installed.map(({ id }) => id))
  const ofInstalled = installed
    .filter(({ id, unsaved }) => !unsaved && !hidden.has(id))
    .map(view => {
      const listed = entries.get(view.id)
      const pack = view.origin.kind === 'library' ? entries.get(view.origin.pack) : undefined
      // Both server entries are named as parts because the item takes words, pictures and hash
      // from them; a new entry on the server thus renews the item of an untouched local effect.
      return keptItem(view, [listed, pack, language], () => installedItem(view, listed, pack, language))
    })
  // An item without a folder sorts as '/D', one within a folder as 'Zoo/E', which compares folders
  // first and names within them.
  const sortText = ({ folder, name }: GalleryItem) => `${folder ?? ''}/${name}`
  const ofServer = server
    .filter(({ id }) => !here.has(id))
    .map(entry => keptItem(entry, [language], () => serverItem(entry, language)))
    .sort((a, b) => compareTexts(sortText(a), sortText(b)))
  // Installed effects keep the order in which they came and stand before the sorted offers.
  const items = [...ofInstalled, ...ofServer]
  made = { server, installed, hidden, language, items, byId: new Map(items.map(item => [item.id, item])) }
  return made
}

export const itemsOf = (sources: Sources): GalleryItem[] => madeOf(sources).items
/**
 * Uses the same kept list as `itemsOf`, so the lookup by id costs no new build. A hidden or
 * unsaved effect gives undefined.
 */
export const itemOf = (sources: Sources, id: string): GalleryItem | undefined => madeOf(sources).byId.get(id)

/** The items of the server's effects, in its order. */
export function collectionItems(
  items: readonly GalleryItem[],
  server: readonly CollectionEffect[],
): GalleryItem[] {
  const byId = new Map(items.map(item => [item.id, item]))
  // An entry without an item, such as a hidden one, adds an empty list and so drops out.
  return server.flatMap(({ id }) => byId.get(id) ?? [])
}
