// Everything that can be changed about the open type of an effect. Each line can be handed to the AI with the place
// where it stands; while something is picked on the player, only what belongs to it shows.
import { ChevronRight, Plus } from 'lucide-react'
import { Fragment, type ReactNode, useEffect, useMemo, useState } from 'react'
import { cn } from '../../../../kits/cn'
import type { Cue } from '../../../../shared/effectFormat'
import { addChip } from '../chat/boxes'
import { locationChip } from '../chat/locationChip'
import { Button } from '../components/ui/button'
import { Collapse } from '../lib/motion'
import { type TextField, textPlaces } from '../player/cueText'
import { nameOf } from '../player/EffectPicker'
import { fileNameOf, type PackTemplate } from '../player/pack'
import { pickedNow, pickPlanNow, setPicked, setPickPlan, usePicked } from '../player/picks'
import type { Strings } from '../words/tables'
import { useStrings } from '../words/useStrings'
import { type DetailLine, type DetailWords, detailSections, numbersOf } from './detailSections'
import { pickPlan } from './pickPlan'
import { type LocationKey, valueRows } from './valueRows'

/**
 * Gives one entry for each key, joined by "; ". A key with where "a" and value "1" in the folder
 * Titles reads "Effects/Titles/a = 1". No keys give an empty string.
 */
const whereIs = (folder: string, keys: readonly LocationKey[]) =>
  keys.map(({ where, value }) => `Effects/${folder}/${where} = ${value}`).join('; ')

/** Tells the AI which values are meant, where they stand and what they are now. */
export const chipOf = (folder: string, id: string, label: string, keys: readonly LocationKey[]) =>
  locationChip(
    `${folder}:${id}`,
    `${keys.map(({ name }) => name).join(' + ')} (${label})`,
    whereIs(folder, keys),
  )

/**
 * The label "line" is the one case whose words take a number, so a field with that label has to
 * carry `line`. Any other label is looked up among the words as it is.
 */
export const fieldLabel = ({ gallery }: Strings, { label, line }: TextField): string =>
  label === 'line' ? gallery.fields.line(line!) : gallery.fields[label]

/**
 * The values come from the template and the saved cue, the inputs from the caller through `input`.
 * The picks are shared with the player through ../player/picks: this component publishes a plan of
 * what can be picked together with its names, reads back what is picked, and filters fields and
 * lines by it. Both sides speak in places, so a line whose places don't match those of the plan
 * would vanish as soon as something is picked.
 */
export function GalleryDetail(props: {
  /** Under the Effects folder. */
  folder: string
  cue: Cue
  template: PackTemplate
  cls: string
  fields: readonly TextField[]
  input: (field: TextField) => ReactNode
}) {
  const { folder, cue, template, cls, fields, input } = props
  const t = useStrings()
  const { detail } = t
  const [moreOpen, setMoreOpen] = useState(false)

  // Both the plan and the sections are made from the same rows, which keeps their places in step.
  // The text fields take no part here and are matched by place further down.
  const { rows, sections, plan } = useMemo(() => {
    const words: DetailWords = {
      items: (list, label, indices) => detail.items(list, label, numbersOf(indices)),
      maxSize: detail.maxSize,
      whole: detail.whole,
      cueNames: detail.cueNames,
    }
    const allRows = valueRows(template, cue, cls, words.items)
    const colored = pickPlan(template, allRows)
    return { rows: allRows, sections: detailSections(allRows, words), plan: colored }
  }, [template, cue, cls, detail])

  // Effect, type and cue together, so that a pick made on one cue is not taken for a pick on its
  // neighbour.
  const key = `${folder}#${cls}#${cue.id}`
  // The first row at a place gives it its name, and later rows there don't change it. A row
  // without a thing of its own stands for the whole.
  const names = new Map<string, string>()
  for (const { place, thing } of rows) if (!names.has(place)) names.set(place, thing || detail.whole)
  // Runs after the rows on purpose: a place that starts with "text:" takes the label of its field
  // even if a row has named it already, while other places of a field get an empty name only where
  // no row gave one.
  for (const field of fields) {
    for (const place of textPlaces(field)) {
      if (place.startsWith('text:')) names.set(place, fieldLabel(t, field))
      else if (!names.has(place)) names.set(place, '')
    }
  }
  // Has no list of dependencies, so it runs after every render: `names` is a new map each time and
  // follows the fields and the language.
  useEffect(() => setPickPlan({ key, ...plan, names }))
  // Runs when the key changes or the component goes away. Only entries that still carry this key
  // are cleared, so what has been set under another key in the meantime stays.
  useEffect(
    () => () => {
      if (pickedNow()?.key === key) setPicked(null)
      if (pickPlanNow()?.key === key) setPickPlan(null)
    },
    [key],
  )

  const picked = usePicked(key)
  // With nothing picked everything shows. Otherwise one common place is enough: a line at "a" and
  // "b" stays when "b" and "c" are picked.
  const isShown = (places: readonly string[]) => !picked || places.some(place => picked.includes(place))
  const linesShown = (lines: readonly DetailLine[]) => lines.filter(({ places }) => isShown(places))
  const shownFields = fields.filter(field => isShown(textPlaces(field)))
  // The lines are filtered first and the things left without any are dropped after that. The list
  // below relies on it, since it takes its React key from the first line of each thing.
  const more = sections.more
    .map(({ thing, lines }) => ({ thing, lines: linesShown(lines) }))
    .filter(({ lines }) => lines.length > 0)
  // Counts lines, not things: two things with 2 and 3 lines give 5. At zero the whole section is
  // left out.
  const moreCount = more.reduce((count, { lines }) => count + lines.length, 0)

  // Describes a text field in the same form as a value of the template, so both fit in one chip.
  // The field "text" of the cue title_first stands at: content.json → cues[id="title_first"]
  // (text). GalleryEditor passes the fields of the saved cue, so the chip names the saved value
  // even while something else is typed.
  const keyOfField = ({ key: field, value }: TextField): LocationKey => ({
    name: field,
    where: `content.json → cues[id="${cue.id}"] (${field})`,
    value,
  })
  // Shared by the groups and by the folded part. The key of the line also goes into the id of its
  // chip, next to the folder.
  const lineRow = (line: DetailLine) => (
    <Line
      key={line.key}
      label={line.label}
      hint={line.hint}
      shared={line.shared}
      onAdd={() => addChip(chipOf(folder, line.key, line.label, line.keys))}
    >
      <Value line={line} />
    </Line>
  )

  // Names the places where the effect is kept instead of listing values. The type is part of the
  // id, which gives two types of one effect different chips. If no file name can be taken from the
  // folder, the folder itself is the label.
  function addEffect() {
    const where = `type "${cls}" in template.json (its parts and styles), its cue in content.json → cues[id="${cue.id}"]`
    addChip(
      locationChip(
        `${folder}:effect:${cls}`,
        `${fileNameOf(folder) || folder} (${detail.wholeEffect})`,
        `Effects/${folder}/ — the whole effect: ${where}, its code in src/`,
      ),
    )
  }
  // Expects the places that are picked right now: the fields are not filtered by `places` but
  // taken from `shownFields`, which already follow the pick. The rows are matched by their own
  // place, and those of all groups count, also the ones that are folded away.
  function addThing(places: readonly string[]) {
    const keys = [
      ...shownFields.map(keyOfField),
      ...rows.filter(({ place }) => places.includes(place)).flatMap(row => row.keys),
    ]
    const label = `${nameOf({ places: [...places] }, names)} (${detail.wholeThing})`
    addChip(locationChip(`${folder}:pick:${places.join()}`, label, whereIs(folder, keys)))
  }

  return (
    <div data-ui-id="gallery-detail" className="flex flex-col gap-4">
      {/* With nothing picked it has room in the line of the heading above. */}
      <div
        data-ui-id="gallery-detail-picked"
        className={cn('flex min-h-7 items-center gap-1.5', !picked && '-mt-6 -mb-1')}
      >
        {picked && (
          <span className="wrap-anywhere min-w-0">
            <span className="text-muted-foreground">{detail.picked}</span> {nameOf({ places: picked }, names)}
          </span>
        )}
        <span className="flex-1" />
        {picked ? (
          <>
            <AskButton
              uiId="gallery-detail-add-thing"
              label={detail.addThing}
              onClick={() => addThing(picked)}
            />
            <Button
              variant="ghost"
              size="xs"
              data-ui-id="gallery-detail-show-all"
              onClick={() => setPicked(null)}
            >
              {detail.showAll}
            </Button>
          </>
        ) : (
          <AskButton uiId="gallery-detail-add-effect" label={detail.addEffect} onClick={addEffect} />
        )}
      </div>

      {shownFields.length > 0 && (
        <div className="flex flex-col gap-1.5">
          {shownFields.map(field => (
            <Line
              key={field.key}
              label={fieldLabel(t, field)}
              onAdd={() =>
                addChip(chipOf(folder, `text:${field.key}`, fieldLabel(t, field), [keyOfField(field)]))
              }
            >
              {input(field)}
            </Line>
          ))}
        </div>
      )}

      {(['font', 'color', 'time'] as const).map(group => {
        // A group goes together with its heading when the pick leaves it no lines. "more" is
        // missing from this list because its lines are sorted by thing and can be folded.
        const lines = linesShown(sections[group])
        if (lines.length === 0) return null
        return (
          <section key={group} data-ui-id={`gallery-detail-group-${group}`}>
            <Heading>{detail.groups[group]}</Heading>
            {lines.map(lineRow)}
          </section>
        )
      })}

      {moreCount > 0 && (
        <section data-ui-id="gallery-detail-group-more">
          {picked ? (
            <Heading>{detail.groups.more}</Heading>
          ) : (
            <button
              type="button"
              aria-expanded={moreOpen}
              onClick={() => setMoreOpen(!moreOpen)}
              className="mb-1 flex items-center gap-1 rounded font-medium text-muted-foreground text-xs outline-none hover:text-foreground focus-visible:ring-[3px] focus-visible:ring-ring/50"
            >
              {detail.groups.more} ({moreCount})
              <ChevronRight className={cn('size-3.5 transition-transform', moreOpen && 'rotate-90')} />
            </button>
          )}
          <Collapse open={moreOpen || picked !== null}>
            {more.map(({ thing, lines }) => (
              <Fragment key={lines[0]!.key}>
                {(more.length > 1 || !picked) && <p className="pt-2 pb-0.5 font-medium text-xs">{thing}</p>}
                {lines.map(lineRow)}
              </Fragment>
            ))}
          </Collapse>
        </section>
      )}
    </div>
  )
}

const Heading = ({ children }: { children: ReactNode }) => (
  <h4 className="mb-1 font-medium text-muted-foreground text-xs">{children}</h4>
)

const AskButton = ({ uiId, label, onClick }: { uiId: string; label: string; onClick: () => void }) => (
  <Button variant="outline" size="xs" data-ui-id={uiId} onClick={onClick}>
    <Plus />
    {label}
  </Button>
)

/**
 * One row with a label, its content and a button that hands it to the chat. The button is only
 * transparent until the row is hovered, so it keeps its room and can be reached with the keyboard.
 * An empty hint becomes undefined, which leaves out the title attribute.
 */
export function Line(props: {
  label: string
  hint?: string
  shared?: boolean
  children: ReactNode
  onAdd: () => void
}) {
  const { label, hint, shared = false, children, onAdd } = props
  const t = useStrings()
  return (
    <div
      data-ui-id="gallery-detail-row"
      title={hint || undefined}
      className="group/line -mx-1.5 flex min-h-7 items-center gap-2 rounded-md px-1.5 py-0.5 hover:bg-foreground/4"
    >
      <span className="w-[34%] min-w-0 shrink-0 text-muted-foreground">
        <span className="wrap-anywhere">{label}</span>
        {shared && (
          <span className="ml-1.5 whitespace-nowrap rounded bg-foreground/8 px-1 py-px text-[10px]">
            {t.detail.shared}
          </span>
        )}
      </span>
      <span className="min-w-0 flex-1">{children}</span>
      <Button
        variant="ghost"
        data-ui-id="gallery-detail-add"
        aria-label={`${t.addToChat}: ${label}`}
        title={t.addToChat}
        onClick={onAdd}
        className="size-6 rounded p-0 opacity-0 focus-visible:opacity-100 group-hover/line:opacity-100"
      >
        <Plus />
      </Button>
    </div>
  )
}

/**
 * Swatches take the place of the plain value when there are any. Colour and name together form the
 * key, so one colour under two names gives two entries.
 */
export function Value({ line: { value, swatches } }: { line: DetailLine }) {
  if (swatches.length === 0) return <span className="wrap-anywhere select-text">{value}</span>
  return (
    <span className="flex flex-wrap gap-x-3 gap-y-1">
      {swatches.map(({ color, name }) => (
        <span key={`${color} ${name}`} className="flex min-w-0 items-center gap-1.5">
          <span
            className="size-3.5 shrink-0 rounded-[4px] ring-1 ring-foreground/20 ring-inset"
            style={{ background: color }}
          />
          <span className="wrap-anywhere select-text">{name}</span>
        </span>
      ))}
    </span>
  )
}
