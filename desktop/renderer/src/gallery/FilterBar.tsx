// Sections, search and tags above the effects.
import { Search, X } from 'lucide-react'
import { useMemo, useState } from 'react'
import { cn } from '../../../../kits/cn'
import { Button } from '../components/ui/button'
import { Segmented } from '../components/ui/segmented'
import { useStrings } from '../words/useStrings'
import { type GalleryFilter, tagCounts } from './filters'
import type { GalleryItem } from './items'
import type { SectionChoice } from './sections'

/**
 * How many tags are shown before the button for all of them appears.
 */
const FEW_TAGS = 12
/** On a gallery up to 420 px wide, and in an enlarged window, which has few rows. */
const NARROW_TAGS = 4

/**
 * The text is cut when the chip reaches its greatest width, so the tooltip carries the whole tag.
 * The count does not shrink.
 */
export function TagChip(props: {
  tag: string
  count: number
  on: boolean
  onClick: () => void
  className?: string
}) {
  const { tag, count, on, onClick, className } = props
  return (
    <button
      type="button"
      aria-pressed={on}
      data-ui-id={`gallery-tag-${tag}`}
      title={tag}
      onClick={onClick}
      className={cn(
        'flex h-6 max-w-44 items-center gap-1 rounded-full border px-2 text-xs outline-none',
        'transition-colors duration-(--t-press) focus-visible:ring-[3px] focus-visible:ring-ring/50',
        on ? 'border-primary bg-primary text-primary-foreground' : 'hover:bg-accent',
        className,
      )}
    >
      <span className="min-w-0 truncate">{tag}</span>
      <span className="tabular-nums opacity-70">{count}</span>
    </button>
  )
}

/**
 * Section and filter belong to the parent, and each change goes up as a whole new filter, with
 * query and tags together. What the bar keeps for itself is whether the tag list is unfolded.
 */
export function FilterBar(props: {
  counts: Record<SectionChoice, number>
  section: SectionChoice
  onSection: (section: SectionChoice) => void
  /** The section's effects before the filter. */
  items: readonly GalleryItem[]
  filter: GalleryFilter
  onChange: (filter: GalleryFilter) => void
}) {
  const { counts, section, onSection, items, filter, onChange } = props
  const { gallery } = useStrings()
  // Holds the section whose tags are all shown, not a plain yes or no, so the unfolded list
  // belongs to that section alone.
  const [allOf, setAllOf] = useState<SectionChoice | null>(null)
  // Set while rendering, so React renders again before it shows anything. Without it, going from
  // one section to another and back would find the list still unfolded. It cannot loop, since null
  // fails the condition.
  if (allOf !== null && allOf !== section) setAllOf(null)
  const showAll = allOf === section
  const labels = {
    all: gallery.sectionAll,
    special: gallery.sectionSpecial,
    subtitle: gallery.sectionSubtitle,
  }
  // Empty sections are left out, except for all and the chosen one, which would otherwise vanish
  // from under the user. With all chosen, no special and three subtitle effects, the switch shows
  // all and subtitle.
  const sections = (['all', 'special', 'subtitle'] as const).filter(
    id => id === 'all' || id === section || counts[id] > 0,
  )
  // Counted before the filter, so the chips keep their numbers and places while someone types. The
  // result is reused as long as the parent passes the same array.
  const ranked = useMemo(() => tagCounts(items), [items])
  const { query, tags } = filter
  // A chosen tag stays visible beyond the first twelve, or it could not be switched off there.
  // With 20 tags and the one at index 15 chosen, 13 chips are shown.
  const chips = ranked.filter(([tag], index) => showAll || index < FEW_TAGS || tags.includes(tag))
  // Builds a new array each time, so the parent's filter is not changed in place. A new tag goes
  // to the end, and the query is carried along.
  const toggle = (tag: string) =>
    onChange({ query, tags: tags.includes(tag) ? tags.filter(one => one !== tag) : [...tags, tag] })

  return (
    <div
      data-ui-id="gallery-filters"
      className="flex max-h-[45%] shrink-0 flex-col gap-2 overflow-y-auto border-b px-4 py-2.5"
    >
      <Segmented
        value={section}
        label={gallery.sections}
        uiId="gallery-sections"
        onChange={onSection}
        options={sections.map(id => ({
          id,
          label: labels[id],
          detail: counts[id],
          uiId: `gallery-section-${id}`,
        }))}
      />
      <div data-ui-id="gallery-tags" className="flex flex-wrap items-center gap-1.5">
        <SearchField query={query} onQuery={next => onChange({ query: next, tags })} />
        {chips.map(([tag, count], index) => {
          const on = tags.includes(tag)
          // Beyond the first four, chips that are not chosen are hidden by style alone, so a
          // change of size needs no new render. In the unfolded list nothing is spare.
          const spare = !showAll && !on && index >= NARROW_TAGS
          return (
            <TagChip
              key={tag}
              tag={tag}
              count={count}
              on={on}
              onClick={() => toggle(tag)}
              className={spare ? '@max-[421px]/gallery:hidden [@media(height<500px)]:hidden' : undefined}
            />
          )
        })}
        {ranked.length > FEW_TAGS && (
          <Button
            variant="ghost"
            size="xs"
            data-ui-id="gallery-tags-more"
            onClick={() => setAllOf(showAll ? null : section)}
          >
            {showAll ? gallery.fewerTags : gallery.allTags(ranked.length)}
          </Button>
        )}
        {tags.length > 0 && (
          <Button
            variant="ghost"
            size="xs"
            data-ui-id="gallery-tags-clear"
            onClick={() => onChange({ query, tags: [] })}
          >
            {gallery.clearTags}
          </Button>
        )}
      </div>
    </div>
  )
}

/**
 * Holds no text of its own: what is typed goes up at once and comes back as query.
 */
function SearchField({ query, onQuery }: { query: string; onQuery: (query: string) => void }) {
  const { gallery } = useStrings()
  return (
    <span className="relative mr-1 w-56 min-w-0 max-w-full">
      <Search className="pointer-events-none absolute top-1.5 left-2 size-4 text-muted-foreground" />
      <input
        type="text"
        value={query}
        placeholder={gallery.search}
        aria-label={gallery.search}
        data-ui-id="gallery-search"
        onChange={event => onQuery(event.target.value)}
        onKeyDown={event => {
          // During composition, as when typing Japanese, Escape belongs to the input method and
          // must not clear the search.
          if (event.key !== 'Escape' || event.nativeEvent.isComposing) return
          event.preventDefault()
          // The first Escape empties the field; one in an empty field leaves it.
          if (query) onQuery('')
          else event.currentTarget.blur()
        }}
        className={cn(
          'h-7 w-full rounded-md border border-input bg-card pr-7 pl-7.5 text-sm outline-none',
          'placeholder:text-muted-foreground focus-visible:border-ring focus-visible:ring-[3px] focus-visible:ring-ring/40',
        )}
      />
      {query && (
        <Button
          variant="ghost"
          data-ui-id="gallery-search-clear"
          aria-label={gallery.clearSearch}
          title={gallery.clearSearch}
          onClick={() => onQuery('')}
          className="absolute top-1 right-1 size-5 rounded p-0"
        >
          <X className="size-3.5" />
        </Button>
      )}
    </span>
  )
}
