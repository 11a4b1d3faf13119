import { type Markup, ownStyle } from './pageFiles'

const reach = ownStyle()

/**
 * The browser reckons how far an element reaches without the corners of stroked letters, and may draw no further. An
 * outline that nobody sees reaches beyond them; on every element it would take longer than all the rest.
 */
export function widenStrokes({ rules }: Markup) {
  const stroked = [...rules.matchAll(/([^{}]+)\{[^{}]*text-stroke/g)].map(([, selector]) => selector!.trim())
  const all = `:is(${["[style*='text-stroke']", ...stroked].join()})`
  const text = `:where(#root ${all}, #root ${all} *) {
    outline: 1px solid rgb(0 0 0 / 0.001); outline-offset: max(40px, 0.5em) }`
  if (reach.textContent !== text) reach.textContent = text
  if (!reach.isConnected) document.head.append(reach)
}
