// Picks several effects as a file manager does: by clicks with a modifier, by ranges, with a frame drawn around them,
// and with the keyboard.
import { type MouseEvent, type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { modKey } from '../lib/platform'
import { nextCard } from './EffectCard'
import { clearWantedPicks, wantedPicks } from './store'

/**
 * Corners in the coordinates of the pane's scrolled content. The first is where the drag began, so
 * x1 may be less than x0.
 */
export type Marquee = { x0: number; y0: number; x1: number; y1: number }
type Measured = { id: string; left: number; top: number; right: number; bottom: number }

/**
 * Below this distance from the press, a movement still counts as a click.
 */
const DRAG_PX = 5
const TYPING = 'input, textarea, [contenteditable]:not([contenteditable=false])'
/**
 * While one of these is open, Escape is left to it.
 */
const OPEN_LAYER =
  '[role=dialog][data-state=open], [role=alertdialog][data-state=open], [role=menu][data-state=open]'

/**
 * An event target may also be the document or the window, which have no closest.
 */
const inElement = (target: EventTarget | null, selector: string) =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null

/** Which cards a frame touches by more than an edge. */
export const cardsIn = (cards: readonly Measured[], { x0, y0, x1, y1 }: Marquee): string[] =>
  cards
    .filter(
      card =>
        card.left < Math.max(x0, x1) &&
        card.right > Math.min(x0, x1) &&
        card.top < Math.max(y0, y1) &&
        card.bottom > Math.min(y0, y1),
    )
    .map(({ id }) => id)

/** From one item to another, both included, whichever comes first. */
export function rangeOf(ids: readonly string[], from: string, to: string): string[] {
  // Both ids must be in the list. In a, b, c, d, going from d to b gives the indexes 3 and 1, so
  // slice(1, 4) answers b, c, d.
  const [a, b] = [ids.indexOf(from), ids.indexOf(to)]
  return ids.slice(Math.min(a, b), Math.max(a, b) + 1)
}

/**
 * The caller puts area on the scrolling pane whose cards carry data-card, and both pointer
 * handlers on that pane. Picks are kept to ids that are in items.
 */
export function useCardPicking(
  items: readonly { id: string }[],
  onEmptyClick?: () => void,
  onEscape?: () => void,
  /** Work on the picked ones is under way: nothing here lets go of them. */
  held = false,
) {
  const area = useRef<HTMLDivElement>(null)
  // The wanted picks are read for the first render and then cleared from the store, so that a
  // later mount does not pick them again.
  const [picked, setPicked] = useState<ReadonlySet<string>>(() => new Set(wantedPicks()))
  useEffect(clearWantedPicks, [])
  const [box, setBox] = useState<Marquee | null>(null)
  // The card from which the next Shift range is measured.
  const anchor = useRef<string | null>(null)
  const justDragged = useRef(false)
  const ids = items.map(({ id }) => id)

  // Lets go of picks whose items have left the list. Setting state while rendering is fine here
  // because the condition is false on the next pass.
  if ([...picked].some(id => !ids.includes(id)))
    setPicked(new Set([...picked].filter(id => ids.includes(id))))

  function toggle(id: string) {
    anchor.current = id
    setPicked(now => {
      const next = new Set(now)
      if (!next.delete(id)) next.add(id)
      return next
    })
  }
  // Adds to what is picked and leaves a usable anchor in place, so several Shift clicks measure
  // from the same card. Without one, the clicked card becomes the anchor and a range of one.
  function pickRange(id: string) {
    const from = anchor.current !== null && ids.includes(anchor.current) ? anchor.current : null
    if (from === null) anchor.current = id
    setPicked(now => new Set([...now, ...rangeOf(ids, from ?? id, id)]))
  }

  /** True when the click picked; a plain click opens the card, which is the caller's. */
  function clickCard(event: MouseEvent, id: string): boolean {
    if (event.shiftKey) pickRange(id)
    else if (modKey(event)) toggle(id)
    else {
      // A plain click picks nothing but still sets where a later Shift click starts.
      anchor.current = id
      return false
    }
    return true
  }
  // Unlike clickCard, this toggles without a modifier too.
  function toggleCard(event: MouseEvent, id: string) {
    if (event.shiftKey && anchor.current !== null) pickRange(id)
    else toggle(id)
  }

  function onPointerDown(event: PointerEvent<HTMLElement>) {
    const pane = area.current
    if (!pane || event.button !== 0 || inElement(event.target, '[data-no-marquee]')) return
    const { pointerId, clientX, clientY } = event
    // From the viewport to the scrolled content: with the pane's left edge at 100 and scrollLeft
    // at 40, a clientX of 130 becomes 70.
    const pointIn = (x: number, y: number) => {
      const { left, top } = pane.getBoundingClientRect()
      return { x: x - left + pane.scrollLeft, y: y - top + pane.scrollTop }
    }
    const start = pointIn(clientX, clientY)
    // What stays picked whatever the frame touches. A plain drag starts from nothing, unless held.
    const base = held || event.shiftKey || modKey(event) ? picked : new Set<string>()
    let pointer = { x: clientX, y: clientY }
    // Null until the pointer has gone far enough, which also tells the other handlers whether a
    // drag is under way.
    let cards: Measured[] | null = null

    const measure = () => {
      const origin = pointIn(0, 0)
      cards = [...pane.querySelectorAll<HTMLElement>('[data-card]')].map(card => {
        const { left, top, right, bottom } = card.getBoundingClientRect()
        return {
          id: card.dataset.card!,
          left: left + origin.x,
          top: top + origin.y,
          right: right + origin.x,
          bottom: bottom + origin.y,
        }
      })
    }
    const draw = () => {
      const { x, y } = pointIn(pointer.x, pointer.y)
      const frame = { x0: start.x, y0: start.y, x1: x, y1: y }
      setBox(frame)
      // Worked out from base on every move, so a card that the frame leaves again is let go.
      // Answering the old set when nothing changed spares a render.
      setPicked(now => {
        const next = new Set([...base, ...cardsIn(cards!, frame)])
        return next.size === now.size && [...next].every(id => now.has(id)) ? now : next
      })
    }
    const onMove = (move: globalThis.PointerEvent) => {
      if (move.pointerId !== pointerId) return
      pointer = { x: move.clientX, y: move.clientY }
      if (!cards) {
        if (Math.hypot(move.clientX - clientX, move.clientY - clientY) < DRAG_PX) return
        measure()
        // From here on the click that ends the drag belongs to the pane and not to a card.
        pane.setPointerCapture(pointerId)
      }
      getSelection()?.removeAllRanges()
      draw()
    }
    // Scrolling moves the content under a resting pointer, and resizing may move the cards, so
    // both are measured and drawn again. The start stays fixed in the content.
    const onLayout = () => {
      if (!cards) return
      measure()
      draw()
    }
    const end = () => {
      removeEventListener('pointermove', onMove)
      removeEventListener('pointerup', end)
      removeEventListener('pointercancel', end)
      removeEventListener('resize', onLayout)
      pane.removeEventListener('scroll', onLayout)
      setBox(null)
      if (!cards) return
      justDragged.current = true
      // The click that follows the release comes before this timeout, so onClickCapture still
      // finds the flag and swallows it. Otherwise that click would clear what the frame has just
      // picked.
      setTimeout(() => {
        justDragged.current = false
      })
    }
    // On the window, so that the drag goes on outside the pane.
    addEventListener('pointermove', onMove)
    addEventListener('pointerup', end)
    addEventListener('pointercancel', end)
    addEventListener('resize', onLayout)
    pane.addEventListener('scroll', onLayout)
  }

  function onClickCapture(event: MouseEvent) {
    if (justDragged.current) {
      event.preventDefault()
      event.stopPropagation()
    } else if (!inElement(event.target, '[data-card], [data-no-marquee], button')) {
      if (!held) setPicked(new Set())
      onEmptyClick?.()
    }
  }

  /** Tells whether the key meant anything here. */
  function onKey(event: KeyboardEvent): boolean {
    const pane = area.current
    if (!pane || inElement(event.target, TYPING)) return false
    if (event.key === 'Escape') {
      if (event.defaultPrevented || document.querySelector(OPEN_LAYER)) return false
      // The first Escape lets go of the picks; with none left, or while held, it goes to onEscape.
      if (picked.size > 0 && !held) setPicked(new Set())
      else if (onEscape) onEscape()
      else return false
      return true
    }
    if (modKey(event)) {
      // Of the keys with the modifier only A is taken, and only while the focus is in the pane.
      if (event.key.toLowerCase() !== 'a' || !pane.contains(document.activeElement)) return false
      setPicked(new Set(ids))
      return true
    }
    const card = inElement(event.target, '[data-card]')
    if (!card || !pane.contains(card)) return false
    if (event.code === 'Space') toggle(card.dataset.card!)
    else if (event.key.startsWith('Arrow') && !event.altKey) nextCard(pane, card, event.key)?.focus()
    else return false
    return true
  }
  // The window listener is added once, and through this ref it calls the handler of the latest
  // render, with its current picks and ids.
  const newestOnKey = useRef(onKey)
  useLayoutEffect(() => {
    newestOnKey.current = onKey
  })
  // Before all others: Space and the arrows on a card are not meant for the player beside the cards.
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (!newestOnKey.current(event)) return
      event.preventDefault()
      event.stopPropagation()
    }
    addEventListener('keydown', onKeyDown, true)
    return () => removeEventListener('keydown', onKeyDown, true)
  }, [])

  return { picked, setPicked, box, area, onPointerDown, onClickCapture, clickCard, toggleCard }
}
