// How the page animates changes of its layout. Only transforms, opacity and single heights or widths move, and
// nothing moves for a member who asked the system for less motion.
import { Fragment, type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { cn } from '../../../../kits/cn'

export const EASE = 'cubic-bezier(0.32, 0.72, 0, 1)'
const BASE = { press: 120, in: 200, out: 140, move: 320 }

export const reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches

export function motionMs(kind: keyof typeof BASE): number {
  if (reducedMotion()) return 0
  const scale = Number.parseFloat(getComputedStyle(document.documentElement).getPropertyValue('--motion'))
  return BASE[kind] * (scale || 1)
}

type Place = { left: number; top: number; width: number; height: number }

export const idOf = ({ dataset }: HTMLElement) => dataset.flip ?? dataset.card ?? dataset.shift ?? ''

/** Where the items are, counted from the box's top left corner. */
export function placesIn(box: HTMLElement, items: Iterable<HTMLElement>): Map<string, Place> {
  const origin = box.getBoundingClientRect()
  return new Map(
    Array.from(items, item => {
      const { left, top, width, height } = item.getBoundingClientRect()
      return [idOf(item), { left: left - origin.left, top: top - origin.top, width, height }]
    }),
  )
}

/**
 * When `key` changes, the marked elements under `ref` glide from their old places to their new ones and new ones
 * fade in. With more than `limit` elements in sight only the fading is left.
 */
export function useFlip(
  ref: RefObject<HTMLElement | null>,
  key: unknown,
  { limit = 60, selector = '[data-flip],[data-card]', size = true } = {},
) {
  const lastKey = useRef(key)
  const placesBefore = useRef<Map<string, Place> | null>(null)
  const itemsUnder = (box: HTMLElement) => [...box.querySelectorAll<HTMLElement>(selector)]

  // The old places can only be measured while the page still shows them: now, during the render.
  if (lastKey.current !== key) {
    lastKey.current = key
    placesBefore.current = ref.current && placesIn(ref.current, itemsUnder(ref.current))
  }

  useLayoutEffect(() => {
    const before = placesBefore.current
    placesBefore.current = null
    const box = ref.current
    const moveMs = motionMs('move')
    if (!before || !box || moveMs === 0) return

    const items = itemsUnder(box)
    for (const item of items) {
      for (const animation of item.getAnimations()) if (animation.id === 'flip') animation.cancel()
    }
    // All reading comes before the first animation: each read after a write would lay the page out again.
    const after = placesIn(box, items)
    const { clientWidth, clientHeight } = box
    // A list may be far longer than the column that scrolls it.
    const boxTop = box.getBoundingClientRect().top
    const [highest, lowest] = [Math.max(0, -boxTop), Math.min(clientHeight, innerHeight - boxTop)]
    const inBox = (place: Place | undefined) =>
      place !== undefined &&
      place.top + place.height > highest &&
      place.top < lowest &&
      place.left + place.width > 0 &&
      place.left < clientWidth
    const inSight = items.filter(item => inBox(after.get(idOf(item))) || inBox(before.get(idOf(item))))

    for (const item of inSight) {
      const from = before.get(idOf(item))
      const to = after.get(idOf(item))!
      if (!from) {
        item.animate([{ opacity: 0 }, { opacity: 1 }], {
          id: 'flip',
          duration: motionMs('in'),
          easing: 'ease-out',
        })
      } else if (inSight.length <= limit) {
        const transform = moveBetween(from, to, size)
        if (transform) {
          item.animate([{ transform }, { transform: 'none' }], { id: 'flip', duration: moveMs, easing: EASE })
        }
      }
    }
  })
}

function moveBetween(from: Place, to: Place, size: boolean): string | null {
  const scaleX = size && to.width ? from.width / to.width : 1
  const scaleY = size && to.height ? from.height / to.height : 1
  const x = from.left - to.left + (size ? (from.width - to.width) / 2 : 0)
  const y = from.top - to.top + (size ? (from.height - to.height) / 2 : 0)
  const stays =
    Math.abs(x) < 1 && Math.abs(y) < 1 && Math.abs(scaleX - 1) <= 0.01 && Math.abs(scaleY - 1) <= 0.01
  return stays ? null : `translate(${x}px, ${y}px) scale(${scaleX}, ${scaleY})`
}

/** Opens and closes its children by height. They are mounted only while something of them shows. */
export function Collapse(props: { open: boolean; children: ReactNode; className?: string }) {
  const { open, children, className } = props
  const box = useRef<HTMLDivElement>(null)
  const laidOut = useRef(open)
  const [mounted, setMounted] = useState(open)
  if (open && !mounted) setMounted(true)

  useLayoutEffect(() => {
    const block = box.current
    if (laidOut.current === open || !block) return
    laidOut.current = open
    const duration = motionMs(open ? 'in' : 'out')
    const fullHeight = `${block.scrollHeight}px`
    for (const animation of block.getAnimations()) animation.cancel()
    if (duration === 0) {
      setMounted(open)
      return
    }
    const frames = [
      { height: '0px', opacity: 0, overflow: 'hidden' },
      { height: fullHeight, opacity: 1, overflow: 'hidden' },
    ]
    const animation = block.animate(open ? frames : frames.reverse(), {
      duration,
      easing: EASE,
      // A closed block must not flash open before its content is gone.
      fill: open ? 'none' : 'forwards',
    })
    // A cancelled animation does not finish, so a block that opens again meanwhile keeps its content.
    if (!open) animation.onfinish = () => setMounted(false)
  }, [open])

  if (!mounted) return null
  return (
    <div ref={box} className={className}>
      {children}
    </div>
  )
}

/** A value that rolls in whenever it changes. The first one just stands there. */
export function RollingNumber({ value, className }: { value: string | number; className?: string }) {
  const first = useRef(value)
  const changed = useRef(false)
  if (value !== first.current) changed.current = true
  return (
    <span className={cn('inline-block overflow-hidden align-bottom', className)}>
      <span key={value} className={cn('inline-block', changed.current && 'motion-roll')}>
        {value}
      </span>
    </span>
  )
}

/** Stays true for the time that something needs to animate away after `open` turned false. */
export function useLeaving(open: boolean): boolean {
  const [wasOpen, setWasOpen] = useState(open)
  const [leaving, setLeaving] = useState(false)
  if (open !== wasOpen) {
    setWasOpen(open)
    setLeaving(!open)
  }

  useLayoutEffect(() => {
    if (!leaving) return
    const outMs = motionMs('out')
    if (outMs === 0) {
      setLeaving(false)
      return
    }
    const timer = setTimeout(() => setLeaving(false), outMs)
    return () => clearTimeout(timer)
  }, [leaving])

  return open || leaving
}

/** Shows its one child afresh for each `state` and lets the width follow. */
export function Morph({ state, children }: { state: string | number; children: ReactNode }) {
  const box = useRef<HTMLSpanElement>(null)
  const lastState = useRef(state)
  const widthBefore = useRef<number | undefined>(undefined)
  if (lastState.current !== state) {
    lastState.current = state
    widthBefore.current = box.current?.firstElementChild?.getBoundingClientRect().width
  }

  useLayoutEffect(() => {
    const before = widthBefore.current
    widthBefore.current = undefined
    const shown = box.current?.firstElementChild
    const moveMs = motionMs('move')
    if (before === undefined || !shown || moveMs === 0) return
    const { width } = shown.getBoundingClientRect()
    shown.animate([{ opacity: 0.4 }, { opacity: 1 }], { duration: motionMs('in'), easing: 'ease-out' })
    if (Math.abs(width - before) < 1) return
    shown.animate(
      [
        { width: `${before}px`, overflow: 'hidden' },
        { width: `${width}px`, overflow: 'hidden' },
      ],
      { duration: moveMs, easing: EASE },
    )
  })

  return (
    <span ref={box} className="contents">
      <Fragment key={state}>{children}</Fragment>
    </span>
  )
}

/** An icon that pops in whenever `swap` changes. */
export const SwapIcon = ({ swap, children }: { swap: string | number; children: ReactNode }) => (
  <span key={swap} className="motion-pop inline-flex">
    {children}
  </span>
)
