// What the member picked on the playing effect. The list of details says what can be picked, the picker finds it, and
// the list then shows only what belongs to it.
import { useSyncExternalStore } from 'react'
import { asList, isNumber, isRecord } from '../../../../shared/narrow'
import { type Dye, stringsIn } from './pack'

/** The open cue and its places, each of which the picker's page paints in a colour of its own. */
export type PickPlan = {
  key: string
  /** A place's index here is the number of its colour. */
  places: string[]
  styles: { part: string; property: string; value: unknown }[]
  cue: Dye[]
  /** What the member sees a place called. */
  names: ReadonlyMap<string, string>
}

export type Box = { x: number; y: number; w: number; h: number }
export type PickedThing = { places: string[]; boxes: Box[] }
export type PickSelection = {
  /** The key of the plan it was made under. */
  key: string
  /** The clicked point, in shares of the effect's box. */
  x: number
  y: number
  /** The clock's time when the boxes were measured. */
  time: number
  /** What lies under the point, the topmost first. */
  picks: PickedThing[]
  /** Grows with every further click on the same point. */
  index: number
}

/** A second click this close to the first one asks for what lies below. */
export const SAME_POINT = 6
export const same = (a: number, b: number) => Math.abs(a - b) < 0.001

export const isBox = (value: unknown): value is Box =>
  isRecord(value) && [value.x, value.y, value.w, value.h].every(isNumber)

/** The picker's page runs code of the effect, so its answer is foreign. */
export const thingsOf = (value: unknown): PickedThing[] =>
  asList(value).flatMap(thing => {
    if (!isRecord(thing)) return []
    const places = stringsIn(thing.places)
    if (places.length === 0 || places.length !== asList(thing.places).length) return []
    return { places, boxes: asList(thing.boxes).filter(isBox) }
  })

let plan: PickPlan | null = null
export const pickPlanNow = () => plan
export const setPickPlan = (next: PickPlan | null) => {
  plan = next
}

let picked: PickSelection | null = null
const pickedListeners = new Set<() => void>()
export const pickedNow = () => picked
export function setPicked(next: PickSelection | null) {
  picked = next
  for (const listener of [...pickedListeners]) listener()
}
export function subscribePicked(listener: () => void): () => void {
  pickedListeners.add(listener)
  return () => void pickedListeners.delete(listener)
}

export const shownPick = ({ picks, index }: PickSelection): PickedThing | undefined =>
  picks[index % picks.length]

/** The places of the shown pick, while one was made under this key. */
export function usePicked(key: string): string[] | null {
  const selection = useSyncExternalStore(subscribePicked, pickedNow)
  return (selection?.key === key && shownPick(selection)?.places) || null
}

type TapListener = (x: number, y: number) => void
const tapListeners = new Set<TapListener>()
/** Tells the picker of a click on the effect, in window coordinates. */
export const tap: TapListener = (x, y) => {
  for (const listener of [...tapListeners]) listener(x, y)
}
export function onTap(listener: TapListener): () => void {
  tapListeners.add(listener)
  return () => void tapListeners.delete(listener)
}
