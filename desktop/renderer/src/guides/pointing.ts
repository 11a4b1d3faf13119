// Shows the member where a control is: a ring goes along with it until it is pressed. One at a time is pointed at.
import { isKeyboardUsed } from '../components/ui/keyboardPlace'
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

/** Those that have room on the page, the best first. */
const controlsOf = ({ ui, n }: PointLink, isExact: boolean): Element[] =>
  ui
    .flatMap(id => {
      const instance = isExact && n !== undefined ? `[data-ai-instance="${CSS.escape(n)}"]` : ''
      return [...document.querySelectorAll(`[data-ui-id="${CSS.escape(id)}"]${instance}`)]
    })
    .filter(element => {
      const { width, height } = element.getBoundingClientRect()
      return width > 0 && height > 0
    })

/** Behind something that wants an answer first. */
const isBehind = (control: Element) => control.closest('[inert]') !== null
const find = (link: PointLink, isExact: boolean) =>
  controlsOf(link, isExact).find(control => !isBehind(control)) ?? null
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
  show(control, () => controlsOf(link, isExact)[0], onHit)
  // Only for who asked: a guide that goes on by itself takes the keyboard from nobody.
  if (openPage && isKeyboardUsed() && control instanceof HTMLElement) control.focus({ preventScroll: true })
  return isExact ? 'ok' : 'soft'
}

/** Keys that press a control, open its menu or write into it, unlike those that lead to it and away. */
const isPress = ({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent) =>
  !ctrlKey &&
  !metaKey &&
  (key.length === 1 || ['Enter', 'ContextMenu'].includes(key) || (shiftKey && key === 'F10'))

function show(first: Element, findAgain: () => Element | undefined, onHit: () => void) {
  let control = first
  let goneSinceMs: number | null = null
  let wasBehind = false
  let frame = 0
  const ring = document.createElement('div')
  ring.className = 'guide-ring'
  ring.ariaHidden = 'true'
  document.body.append(ring)
  pointed.set({ at: control })
  const scrollTo = () => control.scrollIntoView({ behavior: 'smooth', block: 'center', inline: 'nearest' })
  scrollTo()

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
    const behind = isBehind(control)
    if (wasBehind && !behind) scrollTo()
    wasBehind = behind
    const { left, top, width, height } = control.getBoundingClientRect()
    const { borderRadius } = getComputedStyle(control)
    ring.hidden = behind
    Object.assign(ring.style, {
      left: `${left}px`,
      top: `${top}px`,
      width: `${width}px`,
      height: `${height}px`,
      borderRadius: borderRadius === '0px' ? '' : borderRadius,
    })
  }
  // The press goes on to the control.
  function pressed(event: PointerEvent | KeyboardEvent) {
    const { target } = event
    if (!(target instanceof Node) || !control.contains(target)) return
    if (event instanceof KeyboardEvent && !isPress(event)) return
    clearPointer()
    onHit()
  }
  document.addEventListener('pointerdown', pressed, true)
  document.addEventListener('keydown', pressed, true)
  const limit = setTimeout(clearPointer, SHOW_MS)
  cleanUp = () => {
    cancelAnimationFrame(frame)
    clearTimeout(limit)
    document.removeEventListener('pointerdown', pressed, true)
    document.removeEventListener('keydown', pressed, true)
    ring.remove()
    pointed.set({ at: null })
  }
  follow()
}
