/*
 * Tells which named places the elements under a container are drawn from, by marker colours in
 * their computed styles and by the letters they show. placeReader gathers gradients, filters and
 * texts once and answers with a function for single elements, which fits drawnElements as its
 * placesOf. That function keeps its answer for each element, so a page whose styles or texts have
 * changed needs a new reader. Where several texts read the same, the position on the page decides
 * between them.
 */
import {
  addressedId,
  type Box,
  borderWidth,
  isShown,
  ownText,
  SKIPPED,
  sides,
  visibilityOf,
} from './visibleBox'

export type PlaceNames = {
  /** The place at index N is drawn in the colour with red 254, green N and blue 253. */
  places: string[]
  /**
   * Texts with the same letters have to be listed in reading order, since byPosition pairs them
   * with the spots on the page by index.
   */
  texts: { text: string; places: string[] }[]
}
export type DrawnElement = { element: Element; places: string[]; box: Box }

/**
 * The pattern ends before the bracket, so a colour with alpha counts as well: rgba(254, 7, 253,
 * 0.5) gives 7.
 */
const PICK_RGB = /rgba?\(\s*254,\s*(\d{1,3}),\s*253\b/g
const PICK_HEX = /#fe([0-9a-f]{2})fd/g
const PAINTED = 'path, rect, circle, ellipse, line, polyline, polygon, text, tspan, textPath, image, use'

export function drawnElements(container: Element, placesOf: (element: Element) => string[]): DrawnElement[] {
  return [...container.querySelectorAll('*')].flatMap(element => {
    if (element.closest(SKIPPED)) return []
    const { visible, box } = visibilityOf(element, container)
    if (visible < 0.05 || box.width < 0.5 || box.height < 0.5) return []
    const places = placesOf(element)
    return places.length > 0 ? [{ element, places, box }] : []
  })
}

/** Answers the places that an element paints, by the colours and the words it is drawn with. */
export function placeReader(container: Element, { places, texts }: PlaceNames) {
  const servers = paintServers()
  const textPlaces = textReader(container, texts)
  const known = new Map<Element, string[]>()
  return (element: Element): string[] => {
    const cached = known.get(element)
    if (cached) return cached
    // An index beyond the list adds nothing instead of an undefined place.
    const byColor = colorIndexes(element, servers).flatMap(index => places[index] ?? [])
    const byText = texts.length > 0 && ownText(element) ? textPlaces(element) : []
    const found = [...new Set([...byColor, ...byText])].sort()
    known.set(element, found)
    return found
  }
}

const indexesIn = (value: string): number[] => [
  ...[...value.matchAll(PICK_RGB)].map(match => Number(match[1])),
  ...[...value.toLowerCase().matchAll(PICK_HEX)].map(match => Number.parseInt(match[1]!, 16)),
]

/** The colour indexes of gradients and filters, by their ids. */
function paintServers(): Map<string, number[]> {
  const servers = new Map<string, number[]>()
  const collect = (parts: string, owner: string, properties: string[]) => {
    for (const element of document.querySelectorAll(parts)) {
      const id = element.closest(owner)?.id
      if (!id) continue
      const style = getComputedStyle(element)
      const indexes = properties.flatMap(property => indexesIn(style.getPropertyValue(property)))
      // Each stop adds to what the earlier ones of its gradient gave, so a gradient answers for
      // all its marked colours.
      servers.set(id, [...(servers.get(id) ?? []), ...indexes])
    }
  }
  collect('stop', 'linearGradient, radialGradient', ['stop-color'])
  collect('feFlood, feDropShadow, feDiffuseLighting, feSpecularLighting', 'filter', [
    'flood-color',
    'lighting-color',
  ])
  return servers
}

function colorIndexes(element: Element, servers: Map<string, number[]>): number[] {
  const style = getComputedStyle(element)
  const values = [style.backgroundColor, style.backgroundImage, style.boxShadow, style.filter]
  // A filter is read twice: for colours written in it, and for the id of a filter element it
  // points at.
  const addressed = [style.filter]
  // Letters of SVG are painted with their fill alone, whatever colour they inherit.
  if (ownText(element) && !(element instanceof SVGElement)) {
    values.push(style.color, style.webkitTextStrokeColor, style.webkitTextFillColor, style.textShadow)
  }
  if (element.matches(PAINTED)) {
    const paints = [style.fill]
    // A stroke keeps its computed colour even at width zero, where nothing of it is painted.
    if (Number.parseFloat(style.strokeWidth) > 0) paints.push(style.stroke)
    values.push(...paints)
    addressed.push(...paints)
  }
  if (style.outlineStyle !== 'none' && Number.parseFloat(style.outlineWidth) > 0)
    values.push(style.outlineColor)
  for (const side of sides) {
    if (borderWidth(style, side) > 0) values.push(style.getPropertyValue(`border-${side}-color`))
  }
  return [
    ...values.flatMap(indexesIn),
    ...addressed.flatMap(value => servers.get(addressedId(value) ?? '') ?? []),
  ]
}

const lettersOf = (text: string | null) => (text ?? '').replace(/\s+/g, '')

/** Effects break texts into words and letters, and repeat them for shadows. The letters alone tell which text it is. */
function textReader(container: Element, texts: PlaceNames['texts']) {
  // Texts without letters must go: isRepeated divides by the length.
  const known = texts
    .map(({ text, places }) => ({ letters: lettersOf(text), places }))
    .filter(({ letters }) => letters !== '')
  const longest = Math.max(0, ...known.map(({ letters }) => letters.length))
  return (element: Element): string[] => {
    // Climbs from the element to the container, both included, and the nearest node that settles
    // on a text wins.
    for (let node: Element | null = element; node; node = node === container ? null : node.parentElement) {
      const letters = lettersOf(node.textContent)
      const same = known.filter(text => isRepeated(text.letters, letters))
      const one = same.length > 1 ? byPosition(container, node, letters, same) : same
      if (one.length > 0) return one.flatMap(({ places }) => places)
      // A fragment counts only if a single text holds it. With "Hello" and "Help", "Hell" is
      // enough, while "Hel" fits both and the climb goes on.
      const holding = letters.length >= 2 ? known.filter(text => text.letters.includes(letters)) : []
      if (holding.length === 1) return holding[0]!.places
      if (letters.length > 8 * longest) break
    }
    return []
  }
}

/**
 * "HiHiHi" is "Hi" three times over. Letters shorter than the text give zero repeats and never
 * match.
 */
const isRepeated = (text: string, letters: string) =>
  letters !== '' && letters === text.repeat(Math.floor(letters.length / text.length))

/** Of texts that read the same, the one that stands where the node does, in reading order. */
function byPosition<Text>(container: Element, node: Element, letters: string, same: Text[]): Text[] {
  // Takes only the outermost element of each occurrence, as its parent holds other letters.
  const all = [...container.querySelectorAll('*')].filter(
    element =>
      !element.closest(SKIPPED) &&
      lettersOf(element.textContent) === letters &&
      lettersOf(element.parentElement!.textContent) !== letters,
  )
  // Hidden copies could upset the count, so the shown elements are tried first.
  for (const elements of [all.filter(element => isShown(element, container)), all]) {
    const spots = inReadingOrder(spotsOf(elements))
    const index = spots.findIndex(spot => spot.elements.some(element => element.contains(node)))
    if (spots.length === same.length && index >= 0) return [same[index]!]
  }
  // When the counts differ both times, all candidates stay and the caller answers with the places
  // of each.
  return same
}

type Spot = { x: number; y: number; height: number; elements: Element[] }

/** A word and its shadow lie on one another: together they are one spot. */
function spotsOf(elements: Element[]): Spot[] {
  const spots: Spot[] = []
  for (const element of elements) {
    const { left, top, width, height } = element.getBoundingClientRect()
    const [x, y] = [left + width / 2, top + height / 2]
    const spot = spots.find(other => Math.abs(other.x - x) <= 4 && Math.abs(other.y - y) <= 4)
    if (spot) spot.elements.push(element)
    else spots.push({ x, y, height, elements: [element] })
  }
  return spots
}

/** Words that hop about still stand in one row as long as they overlap by half. */
function inReadingOrder(spots: Spot[]): Spot[] {
  const rows: Spot[][] = []
  // Only the last row is compared, which needs the spots sorted from top to bottom.
  for (const spot of spots.toSorted((a, b) => a.y - b.y)) {
    const row = rows.at(-1)
    // Measured from the row's first spot, so a row cannot drift downwards. With a height of 40 and
    // a first centre at 100, 119 joins and 120 opens a new row.
    if (row && spot.y - row[0]!.y < spot.height / 2) row.push(spot)
    else rows.push([spot])
  }
  return rows.flatMap(row => row.toSorted((a, b) => a.x - b.x))
}
