/*
 * Draws a ring round chosen elements of the player. They get a marking attribute, a style sheet
 * hides what is unmarked, and an SVG filter on the player turns the silhouette that is left into
 * the ring. The way back is kept in one module variable, and each new outline takes it first, so
 * two never overlap.
 */
import { SKIPPED } from './visibleBox'

const PICK_OUTLINE = '#FFCE0A'
const FILTER_ID = 'lq-pick-outline'
const MARK = 'data-lq-pick'

let remove = () => {}

export function clearOutline() {
  remove()
  remove = () => {}
}

/** Leaves nothing of the frame to be seen but a ring round the elements, equally wide at any size of the player. */
export function outline(box: HTMLElement, elements: Element[]) {
  clearOutline()
  const targets = elements.filter(element => element.isConnected)
  if (targets.length === 0) return
  for (const target of targets) target.setAttribute(MARK, '')
  // Filter lengths shrink and grow with the player, so they are divided by its scale: laid out
  // 1920 wide and shown 480 wide gives 0.25, and 2 px become 8.
  const scale = box.getBoundingClientRect().width / box.offsetWidth
  const holder = document.createElement('div')
  holder.innerHTML = ring(px => Math.round((px / scale) * 100) / 100)
  const style = document.createElement('style')
  // Definitions stay as well: a clip path whose shapes are hidden clips everything away.
  const kept = `[${MARK}], ${SKIPPED}, linearGradient, radialGradient`
  // Descendants are spared the hiding but not forced visible, so one that the effect itself hides
  // stays hidden.
  const keptWhole = kept.split(', ').flatMap(part => [part, `${part} *`])
  style.textContent = `
    .__remotion-player { filter: url(#${FILTER_ID}) !important }
    .__remotion-player :not(${keptWhole}) { visibility: hidden !important }
    .__remotion-player :is(${kept}) { visibility: visible !important }`
  document.body.append(holder)
  document.head.append(style)
  remove = () => {
    holder.remove()
    style.remove()
    for (const target of targets) target.removeAttribute(MARK)
  }
}

/**
 * Alpha below one half counts as empty, the rest as solid. The line runs from 1.5 px inside that
 * edge to 2 px outside.
 */
const ring = (size: (px: number) => number) => `
<svg width="0" height="0" style="position:absolute">
  <filter id="${FILTER_ID}" x="-5%" y="-5%" width="110%" height="110%" color-interpolation-filters="sRGB">
    <feComponentTransfer in="SourceAlpha" result="solid">
      <feFuncA type="discrete" tableValues="0 0 1 1"/>
    </feComponentTransfer>
    <feMorphology in="solid" operator="erode" radius="${size(1.5)}" result="eroded"/>
    <feMorphology in="solid" operator="dilate" radius="${size(2)}" result="line"/>
    <feMorphology in="solid" operator="dilate" radius="${size(3)}" result="hair"/>
    <feMorphology in="solid" operator="dilate" radius="${size(4.5)}" result="wide"/>
    <feGaussianBlur in="wide" stdDeviation="${size(1.5)}" result="soft"/>
    ${painted('line', 'eroded', PICK_OUTLINE, 1)}
    ${painted('hair', 'line', '#000', 0.6)}
    ${painted('soft', 'hair', '#000', 0.4)}
    <feMerge>
      <feMergeNode in="soft-ring"/>
      <feMergeNode in="hair-ring"/>
      <feMergeNode in="line-ring"/>
    </feMerge>
  </filter>
</svg>`

/**
 * The flood carries no result name: the last step takes it as input only because it comes directly
 * before.
 */
const painted = (outer: string, inner: string, color: string, opacity: number) => `
    <feComposite in="${outer}" in2="${inner}" operator="out" result="${outer}-shape"/>
    <feFlood flood-color="${color}" flood-opacity="${opacity}"/>
    <feComposite in2="${outer}-shape" operator="in" result="${outer}-ring"/>`
