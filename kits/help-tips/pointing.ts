// Shows the member where a control is: a ring goes along with it until it is pressed. One at a time is pointed at.
import type { PointLink } from './guideMarkdown'
import { createStore } from './store'

const WAIT_MS = 3000
const POLL_MS = 50
const GONE_MS = 1500
const SHOW_MS = 30_000
const REST_MS = 100

/** What is pointed at, and where it last stood still. */
export type PointedControl = { control: Element; box: DOMRect }
export const pointedStore = createStore<PointedControl | null>(null)

/** Rises with every pointing: those that still wait see by it that they are over. */
let generation = 0
let cleanup: (() => void) | null = null
let chainTimer: ReturnType<typeof setTimeout> | undefined

export function clearPointer() {
  generation++
  clearTimeout(chainTimer)
  cleanup?.()
  cleanup = null
}

/** Goes on after a moment, unless something else is pointed at before. */
export function scheduleNext(run: () => void, delayMs: number) {
  clearTimeout(chainTimer)
  chainTimer = setTimeout(run, delayMs)
}

function selectors({ ui, at, n }: PointLink, isExact: boolean): string[] {
  const instance = isExact && n !== undefined ? `[data-ai-instance="${CSS.escape(n)}"]` : ''
  const controls = ui?.map(id => `[data-ui-id="${CSS.escape(id)}"]`)
  return (controls ?? [`[data-ai-location="${CSS.escape(at!)}"]`]).map(control => control + instance)
}

function visible(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect()
  return width > 0 && height > 0
}

/** Those that have room on the page, the best first. */
const controlsOf = (target: PointLink, isExact: boolean): Element[] =>
  selectors(target, isExact).flatMap(selector => [...document.querySelectorAll(selector)].filter(visible))

/** Behind something that wants an answer first. */
const isBehind = (control: Element) => control.closest('[inert]') !== null
const query = (target: PointLink, isExact: boolean) =>
  controlsOf(target, isExact).find(control => !isBehind(control)) ?? null
export const presentNow = (target: PointLink) => query(target, false) !== null

/** "soft": only another one of its kind is there, and pointed at. */
export type PointResult = 'ok' | 'soft' | 'missing' | 'cancelled'

export async function pointAt(options: {
  target: PointLink
  /** Without it no page is opened. */
  navigate?: (page: string) => void
  onHit: () => void
}): Promise<PointResult> {
  const { target, navigate, onHit } = options
  clearPointer()
  const own = generation
  if (target.page && !presentNow(target)) navigate?.(target.page)

  const untilMs = performance.now() + (target.wait ?? WAIT_MS)
  let control = query(target, true)
  while (!control && performance.now() < untilMs) {
    await new Promise(resolve => setTimeout(resolve, POLL_MS))
    if (own !== generation) return 'cancelled'
    control = query(target, true)
  }
  const isExact = control !== null
  control ??= target.n === undefined ? null : query(target, false)
  if (!control) return 'missing'
  show(control, () => controlsOf(target, isExact)[0], onHit)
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
  const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth'
  const scrollTo = () => control.scrollIntoView({ behavior, block: 'center', inline: 'nearest' })
  scrollTo()
  const watchRest = restWatch()

  function follow() {
    frame = requestAnimationFrame(follow)
    if (!control.isConnected || !visible(control)) {
      const other = findAgain()
      if (!other) {
        goneSinceMs ??= performance.now()
        ring.hidden = true
        if (performance.now() - goneSinceMs > GONE_MS) clearPointer()
        return
      }
      control = other
      scrollTo() // its screen is new, and begins at the top
    }
    goneSinceMs = null
    const behind = isBehind(control)
    if (wasBehind && !behind) scrollTo()
    wasBehind = behind
    const box = control.getBoundingClientRect()
    watchRest(control, box)
    const { borderRadius } = getComputedStyle(control)
    ring.hidden = behind
    Object.assign(ring.style, {
      left: `${box.left}px`,
      top: `${box.top}px`,
      width: `${box.width}px`,
      height: `${box.height}px`,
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
  cleanup = () => {
    cancelAnimationFrame(frame)
    clearTimeout(limit)
    document.removeEventListener('pointerdown', pressed, true)
    document.removeEventListener('keydown', pressed, true)
    ring.remove()
    pointedStore.set(null)
  }
  follow()
}

/** Tells of a control at once, and again whenever it has moved and come to rest: the page may still be on its way. */
function restWatch() {
  let last: DOMRect | null = null
  let stillSinceMs = 0
  return (control: Element, box: DOMRect) => {
    const nowMs = performance.now()
    if (!last || !isSameBox(last, box)) stillSinceMs = nowMs
    last = box
    const told = pointedStore.get()
    const isNew = told?.control !== control
    const hasMoved = !isNew && !isSameBox(told.box, box) && nowMs - stillSinceMs >= REST_MS
    if (isNew || hasMoved) pointedStore.set({ control, box })
  }
}

const isSameBox = (a: DOMRect, b: DOMRect) =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height
