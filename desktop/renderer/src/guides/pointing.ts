// Shows the member where a control is: a ring goes along with it until it is pressed. One at a time is pointed at.
import { createStore } from '../state/createStore'
import type { PointLink } from './guideText'

const WAIT_MS = 3000
const POLL_MS = 50
const GONE_MS = 1500
const SHOW_MS = 30_000

/** What the guide's panel has to stay clear of. */
const pointed = createStore<{ at: Element | null }>({ at: null })
export const usePointed = () => pointed.use(({ at }) => at)

/** Rises with every pointing: those that still wait see by it that they are over. */
let generation = 0
let cleanUp: (() => void) | null = null
let next: ReturnType<typeof setTimeout> | undefined

export function clearPointer() {
  generation++
  clearTimeout(next)
  cleanUp?.()
  cleanUp = null
}

/** Goes on after a moment, unless something else is pointed at before. */
export function scheduleNext(work: () => void, ms: number) {
  clearTimeout(next)
  next = setTimeout(work, ms)
}

function find({ ui, n }: PointLink, isExact: boolean): Element | null {
  for (const id of ui) {
    const instance = isExact && n !== undefined ? `[data-ai-instance="${CSS.escape(n)}"]` : ''
    for (const element of document.querySelectorAll(`[data-ui-id="${CSS.escape(id)}"]${instance}`)) {
      const { width, height } = element.getBoundingClientRect()
      if (width > 0 && height > 0) return element
    }
  }
  return null
}
export const isThere = (link: PointLink) => find(link, false) !== null

/** "soft": only another one of its kind is there, and pointed at. */
export type Pointed = 'ok' | 'soft' | 'missing' | 'cancelled'

export async function pointAt(
  link: PointLink,
  { openPage, onHit }: { openPage?: (page: string) => void; onHit: () => void },
): Promise<Pointed> {
  clearPointer()
  const own = generation
  if (link.page && !isThere(link)) openPage?.(link.page)

  const untilMs = performance.now() + (link.waitMs ?? WAIT_MS)
  let control = find(link, true)
  while (!control && performance.now() < untilMs) {
    await new Promise(resolve => setTimeout(resolve, POLL_MS))
    if (own !== generation) return 'cancelled'
    control = find(link, true)
  }
  const isExact = control !== null
  control ??= link.n === undefined ? null : find(link, false)
  if (!control) return 'missing'
  show(control, () => find(link, isExact), onHit)
  return isExact ? 'ok' : 'soft'
}

function show(first: Element, findAgain: () => Element | null, onHit: () => void) {
  let control = first
  let goneSinceMs: number | null = null
  let frame = 0
  const ring = document.createElement('div')
  ring.className = 'guide-ring'
  ring.ariaHidden = 'true'
  document.body.append(ring)
  pointed.set({ at: control })
  control.scrollIntoView({ behavior: 'smooth', block: 'center', inline: 'nearest' })

  function follow() {
    frame = requestAnimationFrame(follow)
    if (!control.isConnected) {
      const other = findAgain()
      if (!other) {
        goneSinceMs ??= performance.now()
        ring.hidden = true
        if (performance.now() - goneSinceMs > GONE_MS) clearPointer()
        return
      }
      control = other
      pointed.set({ at: control })
    }
    goneSinceMs = null
    const { left, top, width, height } = control.getBoundingClientRect()
    const { borderRadius } = getComputedStyle(control)
    ring.hidden = false
    Object.assign(ring.style, {
      ...{ left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` },
      borderRadius: borderRadius === '0px' ? '' : borderRadius,
    })
  }
  // The press goes on to the control.
  function pressed({ target }: PointerEvent) {
    if (!(target instanceof Node) || !control.contains(target)) return
    clearPointer()
    onHit()
  }
  document.addEventListener('pointerdown', pressed, true)
  const limit = setTimeout(clearPointer, SHOW_MS)
  cleanUp = () => {
    cancelAnimationFrame(frame)
    clearTimeout(limit)
    document.removeEventListener('pointerdown', pressed, true)
    ring.remove()
    pointed.set({ at: null })
  }
  follow()
}
