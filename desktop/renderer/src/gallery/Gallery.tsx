// The page of effects: Explore shows the server's collection, My Effects what is on this computer. What a member
// leaves on either side is found again on the next visit.
import { useDeferredValue, useEffect, useMemo, useRef, useState } from 'react'
import { cn } from '../../../../kits/cn'
import { isRecord } from '../../../../shared/narrow'
import { EffectLayoutStacked } from '../player/EffectPlayer'
import { galleryUrl, kindsOf } from '../player/pack'
import { setState, useStore } from '../state/appState'
import { readKept, writeKept } from '../state/kept'
import { onBack } from '../state/member'
import type { Strings } from '../words/tables'
import { useStrings } from '../words/useStrings'
import { CardsPane, type CardsView } from './CardsPane'
import type { GalleryTab } from './cardParts'
import { EffectHeader } from './EffectHeader'
import { EffectPage } from './EffectPage'
import { EmptyGallery } from './EmptyGallery'
import { folderNameOf, useEffectActions } from './effectActions'
import { FilterBar } from './FilterBar'
import {
  filterItems,
  type GalleryFilter,
  type GalleryFilters,
  NO_FILTER,
  NO_FILTERS,
  sortItems,
  withoutTags,
} from './filters'
import { GalleryNotices } from './GalleryNotices'
import { sectionOf } from './items'
import { listsOf, type SectionChoice } from './sections'
import {
  clearWantedPack,
  type GalleryStore,
  reloadGallery,
  setView as tellView,
  useGallery,
  wantedPack,
  watchDownloads,
  watchEffects,
} from './store'
import { useShownEffect } from './useShownEffect'

/**
 * Layout and order of the cards are stored under this key by onView below and read back by
 * readView at the next mount.
 */
const VIEW_KEY = 'lumaquill.gallery.view'
/**
 * Five minutes between reloads for as long as the page is mounted, next to the sooner ones that
 * useReloads sets.
 */
const RELOAD_MS = 300_000
/** A collection that is empty or has just changed is probably being filled. */
const RELOAD_SOON_MS = 15_000

/**
 * Checks the two fields one by one, so a missing or odd value costs nothing but that field.
 * Anything other than 'list' reads as 'grid' and anything other than 'created' as 'name'; with
 * nothing kept, the page opens as a grid sorted by name.
 */
function readView(): CardsView {
  const kept = readKept(VIEW_KEY)
  const { layout, sort } = isRecord(kept) ? kept : {}
  return { layout: layout === 'list' ? 'list' : 'grid', sort: sort === 'created' ? 'created' : 'name' }
}

/** What a side of the gallery was left with, for as long as the page lives. */
type TabLeft = {
  selected: string | null
  filters: GalleryFilters
  /**
   * Distance from the top per section, written in place while the member scrolls; a section
   * without an entry starts at 0.
   */
  scroll: Map<SectionChoice, number>
  /** Tags are words of one language. */
  words: Strings | null
}
/**
 * Lives in the module and not in component state, so it outlasts the unmounting of Gallery but not
 * a reload of the window.
 */
const tabsLeft = new Map<GalleryTab, TabLeft>()
/**
 * Returns the same object for a tab each time and stores a new one at once. Callers change it in
 * place, so nothing has to be written back.
 */
function leftOf(tab: GalleryTab): TabLeft {
  const left = tabsLeft.get(tab) ?? { selected: null, filters: NO_FILTERS, scroll: new Map(), words: null }
  tabsLeft.set(tab, left)
  return left
}

function useReloads(server: GalleryStore['server']) {
  useEffect(() => {
    // An empty list is asked for again every 15 seconds; a filled one gets a single extra reload
    // 15 seconds after it changed. The effect follows the identity of the array, so a new array
    // starts the wait afresh.
    const soon =
      server.length === 0
        ? setInterval(reloadGallery, RELOAD_SOON_MS)
        : setTimeout(reloadGallery, RELOAD_SOON_MS)
    // Browsers number timeouts and intervals from one pool, so clearInterval ends either kind.
    return () => clearInterval(soon)
  }, [server])
  // Set up once per mount. The same function reference goes to addEventListener and
  // removeEventListener, without which the focus listener would stay behind.
  useEffect(() => {
    reloadGallery()
    addEventListener('focus', reloadGallery)
    const timer = setInterval(reloadGallery, RELOAD_MS)
    // Each of these calls hands back its own stop function; the cleanup runs them all when the
    // page goes.
    const stops = [onBack(reloadGallery), watchEffects(), watchDownloads()]
    return () => {
      removeEventListener('focus', reloadGallery)
      clearInterval(timer)
      for (const stop of stops) stop()
    }
  }, [])
}

/**
 * Data runs one way: the store's lists are cut into sections, sorted, then filtered into cards.
 * The open effect is found by id in the sorted list, and its header, notices and page are drawn
 * from what useShownEffect returns for it.
 */
export function Gallery({ web = false }: { web?: boolean }) {
  const tab = web ? 'explore' : 'mine'
  const t = useStrings()
  const { gallery } = t
  const loaded = useGallery(state => state.loaded)
  const online = useGallery(state => state.online)
  const server = useGallery(state => state.server)
  const installed = useGallery(state => state.installed)
  const hidden = useGallery(state => state.hidden)
  const wanted = useGallery(state => state.wanted)
  const section = useStore(state => state.section)
  // Taken once at mount, so a mounted Gallery belongs to one side. Changing `web` needs a fresh
  // mount, or the memory of the other side would be written to.
  const [left] = useState(() => leftOf(tab))
  // An effect that another place asked to see goes before the one left open at the last visit.
  const [selected, setSelected] = useState(() => wantedPack() ?? left.selected)
  // Tags chosen under another word table would match nothing now, so they are dropped; the rest of
  // the filters stays.
  const [filters, setFilters] = useState(() =>
    left.words && left.words !== t ? withoutTags(left.filters) : left.filters,
  )
  const [view, setView] = useState(readView)
  const [cls, setCls] = useState<string | null>(null)
  useReloads(server)

  const [words, setWords] = useState(t)
  // Setting state while rendering makes React render again before it goes on to the children, so
  // no card is filtered by tags of the former language. Storing `t` first makes the condition
  // false the second time, which ends the loop.
  if (words !== t) {
    setWords(t)
    setFilters(withoutTags(filters))
  }
  // Keeps the memory of this side current after every change, not just on leaving. The scroll map
  // is missing here because onScrolled writes into it directly.
  useEffect(() => {
    Object.assign(left, { selected, filters, words: t })
  }, [left, selected, filters, t])

  // Runs up to twice for one wish: it selects the effect at once, then waits for `loaded` to turn
  // true before it settles the section and clears the wish. Clearing earlier would lose the change
  // of section.
  useEffect(() => {
    if (wanted === null) return
    setSelected(wanted)
    // Before the lists are there, nobody knows its section.
    if (!loaded) return
    const offered = web && server.find(({ id }) => id === wanted)
    if (offered) {
      // Whoever looks at 'all' stays there, since the effect is listed there too. From 'special',
      // a wanted subtitle effect switches the page to its own section; otherwise the lookup in
      // `list` would not find it.
      setState(({ section: now }) => ({ section: now === 'all' ? now : sectionOf(offered.section) }))
    }
    clearWantedPack()
  }, [wanted, loaded, server, web])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the words of the items are those of the language
  const lists = useMemo(
    () => listsOf(web, { server, installed, hidden }),
    [web, server, installed, hidden, t],
  )
  // The whole section in order, before any filter. FilterBar, the total and the search for the
  // open effect use this list and not the filtered cards.
  const list = useMemo(() => sortItems(lists[section], view.sort), [lists, section, view.sort])
  const filter = filters[section]
  // Typing never waits for hundreds of cards.
  const shownFilter = useDeferredValue(filters)[section]
  const cards = useMemo(() => filterItems(list, shownFilter), [list, shownFilter])
  // Replaces the filter of the current section and leaves those of the other sections as they
  // were.
  const setFilter = (next: GalleryFilter) => setFilters(now => ({ ...now, [section]: next }))

  // Looked up in the unfiltered list, so typing a filter that hides its card does not close the
  // open effect. An id from another section gives null.
  const asked = list.find(({ id }) => id === selected) ?? null
  const { shown, read } = useShownEffect(asked, list)
  const item = shown?.item ?? null
  const kinds = useMemo(() => {
    if (!item) return []
    // Pairs a class with the address of its still. The `v` in the query makes a redrawn still a
    // new address, so the browser does not show the cached picture. Without a local copy this is
    // undefined, and new Map(undefined) is simply empty.
    const stills = item.local?.stills.map(
      ({ cls: stillOf, file, v }) => [stillOf, `${galleryUrl(item.id, file)}?v=${v}`] as const,
    )
    return kindsOf(item.previews, shown?.files?.template ?? null, shown?.files?.cues ?? [], new Map(stills))
  }, [item, shown?.files])
  // The chosen class survives a change of effect. If the next effect lacks it, its first kind is
  // shown, and null if it has none.
  const kind = kinds.find(one => one.cls === cls) ?? kinds[0] ?? null

  const itemId = item?.id ?? null
  const kindCls = kind?.cls ?? null
  const progress = useGallery(state => (itemId === null ? undefined : state.progress.get(itemId)))
  useEffect(() => tellView(itemId, kindCls), [itemId, kindCls])
  // Kept apart from the effect above: as its cleanup, this would also run on the way from one
  // effect to another and tell an empty view in between.
  useEffect(() => () => tellView(null, null), [])

  const [renaming, setRenaming] = useState<string | null>(null)
  const [renameNext, setRenameNext] = useState<string | null>(null)
  const [renameShown, setRenameShown] = useState(itemId)
  // Runs during render when another effect shows. With A open and "rename" chosen on the card of
  // B, renameNext is B; once itemId becomes B, the field opens with B's folder name. Any other
  // change closes the field, so a half-typed name never lands on the wrong effect.
  if (renameShown !== itemId) {
    setRenameShown(itemId)
    setRenaming(item && renameNext === itemId ? folderNameOf(item) : null)
    if (renameNext === itemId) setRenameNext(null)
  }
  const actions = useEffectActions({
    web,
    oneSection: section !== 'all',
    select: setSelected,
    renameFromCard(target) {
      // The effect is open already, so itemId will not change and the block above would not run;
      // the field has to be opened here.
      if (target.id === itemId) return setRenaming(folderNameOf(target))
      setRenameNext(target.id)
      setSelected(target.id)
    },
  })

  const holder = useRef<(() => void) | null>(null)
  // The function held in the ref is called first, while the effect column is still laid out;
  // clearing the selection comes after it.
  function close() {
    holder.current?.()
    setSelected(null)
  }

  return (
    <div data-ui-id="gallery" className="@container/gallery flex min-h-0 flex-1 flex-col">
      <FilterBar
        counts={{
          all: lists.all.length,
          special: lists.special.length,
          subtitle: lists.subtitle.length,
        }}
        section={section}
        onSection={next => setState({ section: next })}
        items={list}
        filter={filter}
        onChange={setFilter}
      />
      {loaded && !online && list.length > 0 && (
        <p
          data-ui-id="gallery-offline"
          className="shrink-0 border-b bg-warning/10 px-4 py-1.5 text-warning text-xs"
        >
          {gallery.offline}
        </p>
      )}
      {!loaded && <Loading />}
      {loaded && list.length === 0 && <EmptyGallery web={web} online={online} />}
      {loaded && list.length > 0 && (
        <div className="flex min-h-0 flex-1">
          <CardsPane
            key={section}
            items={cards}
            total={list.length}
            tab={tab}
            openId={itemId}
            onOpen={next => setSelected(next?.id ?? null)}
            view={view}
            onView={next => {
              // State changes the cards now, the kept copy serves the next mount; both need the
              // same value.
              setView(next)
              writeKept(VIEW_KEY, next)
            }}
            onClearFilters={() => setFilter(NO_FILTER)}
            back={{ top: left.scroll.get(section) ?? 0, open: left.selected }}
            onScrolled={top => left.scroll.set(section, top)}
            holder={holder}
            menuOf={actions.menuOf}
            className={item ? '@max-[640px]/gallery:hidden' : undefined}
          />
          {item && (
            <div
              data-ui-id="gallery-effect-column"
              className={cn(
                'motion-fade flex min-h-0 w-full min-w-0 flex-col',
                '@min-[640px]/gallery:w-1/2 @min-[640px]/gallery:min-w-80 @min-[640px]/gallery:border-l',
              )}
            >
              <EffectHeader
                item={item}
                web={web}
                progress={progress}
                renaming={renaming}
                onRenaming={setRenaming}
                actions={actions}
                onClose={close}
              />
              <GalleryNotices item={item} />
              <EffectLayoutStacked value={true}>
                <EffectPage
                  item={item}
                  web={web}
                  progress={progress}
                  kinds={kinds}
                  kind={kind}
                  files={shown?.files ?? null}
                  onKind={setCls}
                  onSaved={read}
                />
              </EffectLayoutStacked>
            </div>
          )}
        </div>
      )}
    </div>
  )
}

/**
 * Fourteen grey cards stand in until the lists are loaded. They are never reordered, so the index
 * will do as key, and aria-hidden keeps them from screen readers.
 */
const Loading = () => (
  <div
    data-ui-id="gallery-loading"
    aria-hidden
    className="grid min-h-0 flex-1 animate-pulse grid-cols-[repeat(auto-fill,minmax(128px,1fr))] content-start gap-x-4 gap-y-5 overflow-hidden p-5.5"
  >
    {Array.from({ length: 14 }, (_, index) => (
      <div key={index} className="flex flex-col gap-2">
        <div className="aspect-9/16 rounded-lg bg-foreground/7" />
        <div className="h-3 w-2/3 rounded bg-foreground/7" />
      </div>
    ))}
  </div>
)
