// The effects of one section, with what can be done to several of them at once. Whatever opens, closes or changes
// around them, the cards stay where the member left them.
import { ChevronDown, LayoutGrid, List, Share, Trash2 } from 'lucide-react'
import { type MouseEvent, type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { cn } from '../../../../kits/cn'
import type { ChatChip } from '../../../../shared/server/chat'
import type { ExportKind } from '../../../bridge/exports'
import { locationChip } from '../chat/locationChip'
import { Button } from '../components/ui/button'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../components/ui/dropdownMenu'
import { type Point, PointerMenu, pointOf } from '../components/ui/pointerMenu'
import { Segmented } from '../components/ui/segmented'
import { useFlip } from '../lib/motion'
import { useStore } from '../state/appState'
import { bridge } from '../state/bridge'
import { useActiveExport } from '../tasks/exports'
import { useStrings } from '../words/useStrings'
import type { GalleryTab } from './cardParts'
import { AddToChatItem } from './chatMenu'
import { EffectCard, EffectRow } from './EffectCard'
import { folderOf, trashEffects } from './effectActions'
import { downloadFailure } from './failureWords'
import type { GalleryItem } from './items'
import { PickBar } from './PickBar'
import { downloadGroup } from './store'
import { useCardPicking } from './useCardPicking'
import { type KeptScroll, useSteadyScroll } from './useSteadyScroll'
import { useTabStop } from './useTabStop'

export type CardsView = { layout: 'grid' | 'list'; sort: 'name' | 'created' }

/**
 * Outside the component, so each render hands the same array to useActiveExport.
 */
const MANY_EXPORT: ExportKind[] = ['effects']

/** Effects on this computer are folders, which the AI can be told of. */
function chatChip({ local, title }: GalleryItem): ChatChip | null {
  // Without a local folder there is nothing to point at; the card menu drops the null.
  if (!local) return null
  const folder = folderOf(local)
  return locationChip(`${folder}:folder`, title, `Effects/${folder}/ — the whole effect folder`)
}

/**
 * Draws the cards and ties together picking, scrolling, the tab stop, the menu and the bar for
 * several cards. Which card is open, and how cards are laid out, belong to the parent; picks, the
 * menu and a refusal live in this component and its hooks. The hooks share one element, area,
 * which comes from useCardPicking, so that hook has to run before the others that take it.
 */
export function CardsPane(
  props: KeptScroll & {
    /** Filtered and sorted. */
    items: GalleryItem[]
    /** How many the section has in all. */
    total: number
    tab: GalleryTab
    onOpen: (item: GalleryItem | null) => void
    view: CardsView
    onView: (view: CardsView) => void
    onClearFilters: () => void
    /**
     * Null leaves a card without entries of its own; onMenu then asks whether it has a chip.
     */
    menuOf: (item: GalleryItem) => ReactNode | null
    className?: string
  },
) {
  const { items, total, tab, openId, onOpen, view, onView, onClearFilters } = props
  const t = useStrings()
  const { gallery } = t
  const [refusal, setRefusal] = useState('')
  const [menu, setMenu] = useState<{ at: Point; item: GalleryItem } | null>(null)
  const exporting = useActiveExport('', MANY_EXPORT)
  function open(item: GalleryItem | null) {
    // Comes before onOpen, while the cards still stand where they were. On closing, item is null,
    // so the card that was open is held instead.
    hold(item?.id ?? openId)
    onOpen(item)
  }

  // Passes open inside functions, to be called later, because hold does not exist yet at this
  // point. The third argument is undefined when no card is open, so the hook can tell whether
  // there is one to close.
  const picking = useCardPicking(
    items,
    () => openId !== null && open(null),
    openId === null ? undefined : () => open(null),
    exporting !== null,
  )
  const { picked, setPicked, area, box } = picking
  const { hold, onScroll } = useSteadyScroll(area, props)
  // A single id, so of the cards only the one that matches it gets tabStop.
  const { stop, onFocus } = useTabStop(
    area,
    items.map(({ id }) => id),
    openId,
  )
  const [pickedBefore, setPickedBefore] = useState(picked)
  // Setting state during render makes React render again at once, before the old refusal is shown
  // beside new picks. The sets are compared by identity: useCardPicking must return the same set
  // until the picks change, or this would repeat without end.
  if (picked !== pickedBefore) {
    setPickedBefore(picked)
    setRefusal('')
  }

  // Whether a card is open counts, not which one, so going from one open card to another leaves
  // this text the same.
  const around = `${openId !== null} ${useStore(state => state.chatOpen)} ${useStore(state => state.sidebarOpen)}`
  // One text for the ids and their order, so a new array with the same cards does not change the
  // key that useFlip gets.
  const idList = useMemo(() => items.map(({ id }) => id).join(), [items])
  useFlip(area, `${around} ${idList}`)

  // Kept in the order of the cards; a picked id that the filters have taken out of items is left
  // out here.
  const pickedItems = items.filter(({ id }) => picked.has(id))
  // The picks split in two: installed ones can be exported and removed, the missing ones
  // downloaded.
  const usable = pickedItems.filter(({ installed }) => installed)
  const missing = pickedItems.filter(({ installed }) => !installed)
  // Counts installed picks alone: with one installed and two missing, each card keeps its own
  // menu.
  const many = usable.length > 1

  async function download() {
    // Clears the last failure first, so a second try does not show the old one while it runs.
    setRefusal('')
    const failure = await downloadGroup(missing)
    if (failure) setRefusal(downloadFailure(t, failure))
  }
  async function exportPicked() {
    if (usable.length === 0 || exporting) return
    setRefusal('')
    const answer = await bridge().galleryExportMany(usable.map(({ id }) => id))
    if (!answer.ok) setRefusal(t.exportFailed + answer.error)
  }
  function trash() {
    if (exporting) return
    // The picks are dropped through the hidden callback, not here, so they last until trashEffects
    // calls it.
    trashEffects(
      t,
      usable.map(({ id }) => id),
      { hidden: () => setPicked(new Set()) },
    )
  }

  // The cards are drawn again only for what changes about them, so what they call must stay the same.
  const newest = useRef({ picking, open, onMenu })
  // Has no dependency list, so it runs after each render, before the browser paints; a click then
  // meets functions with the current openId and picks.
  useLayoutEffect(() => {
    newest.current = { picking, open, onMenu }
  })
  // The initial function runs once, so these three keep their identity. They read newest.current
  // when called; reading it here would freeze the first render's functions.
  const [calls] = useState(() => ({
    onClick: (event: MouseEvent, item: GalleryItem) => {
      // clickCard answers whether it used the click for picking; if not, the click opens the card.
      if (!newest.current.picking.clickCard(event, item.id)) newest.current.open(item)
    },
    onPick: (event: MouseEvent, item: GalleryItem) => newest.current.picking.toggleCard(event, item.id),
    onMenu: (event: MouseEvent, item: GalleryItem) => newest.current.onMenu(event, item),
  }))

  // A menu on a picked card acts on all picks; on a card outside them it acts on that card alone.
  const isOfMany = (item: GalleryItem) => many && picked.has(item.id)
  function onMenu(event: MouseEvent, item: GalleryItem) {
    // With nothing to offer, the event is left alone and no empty menu opens.
    if (!isOfMany(item) && !chatChip(item) && !props.menuOf(item)) return
    event.preventDefault()
    setMenu({ at: pointOf(event), item })
  }

  const isGrid = view.layout === 'grid'
  const cards = items.map(item => {
    const card = {
      item,
      tab,
      showCreated: view.sort === 'created',
      picked: picked.has(item.id),
      open: item.id === openId,
      tabStop: item.id === stop,
      ...calls,
    }
    return isGrid ? (
      <EffectCard key={item.id} {...card} picking={picked.size > 0} />
    ) : (
      <EffectRow key={item.id} {...card} />
    )
  })

  // The bar stays during an export even when nothing is picked. The same flag adds room below the
  // cards, so that the bar does not cover the last of them.
  const hasBar = picked.size > 0 || exporting !== null
  return (
    <div className={cn('relative flex min-h-0 min-w-0 flex-1', props.className)}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a drawn box picks what Space picks on each card */}
      <div
        ref={area}
        data-ui-id="gallery-cards-pane"
        tabIndex={-1}
        onPointerDown={picking.onPointerDown}
        onClickCapture={picking.onClickCapture}
        onDragStart={event => event.preventDefault()}
        onScroll={onScroll}
        onFocus={onFocus}
        className={cn(
          '@container/cards relative flex min-h-0 min-w-0 flex-1 select-none scroll-pt-4 scroll-pb-28 flex-col',
          'overflow-y-auto outline-none [overflow-anchor:none]',
        )}
      >
        <div data-no-marquee className="flex shrink-0 items-center gap-1.5 px-4 pt-2 pb-1">
          <span
            data-ui-id="gallery-count"
            className="min-w-0 flex-1 truncate text-muted-foreground text-xs tabular-nums"
          >
            {items.length < total && gallery.countShown(items.length, total)}
          </span>
          <SortMenu view={view} onView={onView} />
          <Segmented
            value={view.layout}
            label={gallery.layout}
            uiId="gallery-layout"
            onChange={layout => onView({ ...view, layout })}
            options={[
              { id: 'grid', label: gallery.layoutGrid, icon: <LayoutGrid /> },
              { id: 'list', label: gallery.layoutList, icon: <List /> },
            ]}
          />
        </div>

        {items.length === 0 && (
          <div className="flex flex-1 flex-col items-center justify-center gap-3 p-8 text-muted-foreground">
            <p>{gallery.noMatch}</p>
            <Button variant="outline" size="sm" data-ui-id="gallery-clear-filters" onClick={onClearFilters}>
              {gallery.clearFilters}
            </Button>
          </div>
        )}
        {items.length > 0 &&
          (isGrid ? (
            <div
              data-ui-id="gallery-cards"
              className="grid grid-cols-[repeat(auto-fill,minmax(128px,1fr))] gap-x-4 gap-y-5 px-2.5 pt-1 pb-6"
            >
              {cards}
            </div>
          ) : (
            <div data-ui-id="gallery-rows" className="flex flex-col gap-0.5 px-3 pt-1 pb-6">
              {cards}
            </div>
          ))}

        {menu && (
          <PointerMenu key={`${menu.at.x} ${menu.at.y}`} at={menu.at} onClose={() => setMenu(null)}>
            <CardMenu
              chips={(isOfMany(menu.item) ? pickedItems : [menu.item]).flatMap(item => chatChip(item) ?? [])}
            >
              {isOfMany(menu.item) ? (
                <>
                  <DropdownMenuItem
                    data-ui-id="gallery-card-export-picked"
                    disabled={exporting !== null}
                    onSelect={() => void exportPicked()}
                  >
                    <Share />
                    {gallery.exportMany(usable.length)}
                  </DropdownMenuItem>
                  <DropdownMenuSeparator />
                  <DropdownMenuItem
                    variant="destructive"
                    data-ui-id="gallery-card-remove-picked"
                    disabled={exporting !== null}
                    onSelect={trash}
                  >
                    <Trash2 />
                    {gallery.removeMany(usable.length)}
                  </DropdownMenuItem>
                </>
              ) : (
                props.menuOf(menu.item)
              )}
            </CardMenu>
          </PointerMenu>
        )}

        {hasBar && <div className="h-14 shrink-0" />}
        {box && (
          <div
            data-ui-id="gallery-marquee"
            className="pointer-events-none absolute z-20 rounded-sm border border-brand bg-brand/15"
            style={{
              left: Math.min(box.x0, box.x1),
              top: Math.min(box.y0, box.y1),
              width: Math.abs(box.x1 - box.x0),
              height: Math.abs(box.y1 - box.y0),
            }}
          />
        )}
      </div>
      {hasBar && (
        // Over the cards and not among them: a key that leads to it would scroll them to their end.
        <PickBar
          tab={tab}
          count={picked.size}
          usable={usable}
          missing={missing}
          refusal={refusal}
          exporting={exporting}
          onClear={() => setPicked(new Set())}
          onDownload={() => void download()}
          onTrash={trash}
          onExport={() => void exportPicked()}
        />
      )}
    </div>
  )
}

/**
 * Changes the sort and hands the layout back as it was. The menu gives a plain string; the cast
 * holds because the two entries have just the values name and created.
 */
function SortMenu({ view, onView }: { view: CardsView; onView: (view: CardsView) => void }) {
  const { gallery } = useStrings()
  const names = { name: gallery.sortName, created: gallery.sortCreated }
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="sm" data-ui-id="gallery-view">
          {names[view.sort]}
          <ChevronDown className="size-3.5 opacity-70" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" data-no-marquee>
        <DropdownMenuRadioGroup
          value={view.sort}
          onValueChange={sort => onView({ ...view, sort: sort as CardsView['sort'] })}
        >
          <DropdownMenuRadioItem value="name" data-ui-id="gallery-sort-name">
            {names.name}
          </DropdownMenuRadioItem>
          <DropdownMenuRadioItem value="created" data-ui-id="gallery-sort-created">
            {names.created}
          </DropdownMenuRadioItem>
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * Puts the chat entry above the card's own entries, with a line between them when both are there.
 */
function CardMenu({ chips, children }: { chips: ChatChip[]; children: ReactNode }) {
  return (
    <>
      {chips.length > 0 && <AddToChatItem chips={chips} uiId="gallery-card-add-to-chat" />}
      {chips.length > 0 && children && <DropdownMenuSeparator />}
      {children}
    </>
  )
}
