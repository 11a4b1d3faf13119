// Where the guide's panel stands: where the member left it, but for what it would cover.
import { type PointerEvent, type RefObject, useEffect, useState } from 'react'
import { besideAll, type Place, within } from './panelPlace'
import { pointedStore } from './pointing'
import { useStore } from './store'

const DRAG_THRESHOLD_PX = 4
const SETTLE_MS = 350
const PRESSABLE = 'a, button, input, textarea'

/** Where the member left it, for as long as the page lives. At first it leaves the page's button at the bottom free. */
let offset: Place = { right: 16, bottom: 72 }
let isDragged = false

/** `clearOf`: a part of the page, as a selector, that the panel leaves free until the member puts it there. */
export function usePanelPlace(panel: RefObject<HTMLElement | null>, open: boolean, clearOf: string | null) {
  const [place, setPlace] = useState(offset)
  const pointed = useStore(pointedStore)

  useEffect(() => {
    // Without that part the panel need not stand amid the page.
    if (!clearOf) setPlace(offset)
  }, [clearOf])
  useEffect(() => {
    if (!open) return
    // The page may still be scrolling, or that part coming in.
    const timer = setTimeout(() => {
      const size = panel.current!.getBoundingClientRect()
      const part = clearOf && !isDragged ? document.querySelector(clearOf) : null
      const boxes = [part, pointed?.control].flatMap(one => (one ? [one.getBoundingClientRect()] : []))
      if (boxes.length === 0) return
      setPlace(now => besideAll(within(pointed ? offset : now, size), size, boxes))
    }, SETTLE_MS)
    return () => clearTimeout(timer)
  }, [panel, pointed, open, clearOf])

  /** Tells at the end whether it was a drag at all. */
  function dragFrom(event: PointerEvent<HTMLElement>, onEnd?: (hasMoved: boolean) => void) {
    event.preventDefault()
    const size = event.currentTarget.getBoundingClientRect()
    const [fromX, fromY, from] = [event.clientX, event.clientY, within(place, size)]
    let hasMoved = false
    const end = new AbortController()
    const move = ({ clientX, clientY }: globalThis.PointerEvent) => {
      hasMoved ||= Math.hypot(clientX - fromX, clientY - fromY) >= DRAG_THRESHOLD_PX
      if (!hasMoved) return
      isDragged = true
      offset = within({ right: from.right - clientX + fromX, bottom: from.bottom - clientY + fromY }, size)
      setPlace(offset)
    }
    addEventListener('pointermove', move, { signal: end.signal })
    for (const over of ['pointerup', 'pointercancel']) {
      addEventListener(
        over,
        () => {
          end.abort()
          onEnd?.(hasMoved)
        },
        { signal: end.signal },
      )
    }
  }

  /** Starts a drag anywhere but on what can be pressed, on the scroll bar, and in the menus that belong to the panel. */
  function drag(event: PointerEvent<HTMLElement>) {
    const target = event.target as Element
    const isScrollBar =
      target.scrollHeight > target.clientHeight && event.nativeEvent.offsetX > target.clientWidth
    const isFree = event.currentTarget.contains(target) && !target.closest(PRESSABLE) && !isScrollBar
    if (event.button === 0 && isFree) dragFrom(event)
  }
  return { place, drag, dragFrom }
}
