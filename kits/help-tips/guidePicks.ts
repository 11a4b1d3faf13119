// Choices that a guide asks for. They live in the window's address, so that it can be passed on with them.
import { type GuideLine, type GuideSection, linksOf, type PickLink, parseGuide } from './guideMarkdown'
import { guideStore } from './guideStore'
import { createStore } from './store'

type PickOption = { label: string; link: PickLink }

export function pickLine(line: GuideLine): { question: string; options: PickOption[] } {
  const text = line.pieces.find(({ kind }) => kind === 'text')
  return {
    question: text?.kind === 'text' ? text.text.replace(/[:：\s]+$/, '') : '',
    options: linksOf(line).flatMap(({ label, link }) => (link.kind === 'pick' ? [{ label, link }] : [])),
  }
}

/** What was chosen in a section, by the function that knows the value of a key. */
export const pickResults = ({ lines }: GuideSection, chosen: (key: string) => string | null) =>
  lines.map(pickLine).map(({ question, options }) => {
    const value = options[0] && chosen(options[0].link.key)
    const option = options.find(({ link }) => link.value === value)
    return { question, answer: option?.label ?? null, recommended: option?.link.recommended ?? false }
  })

/** Rises with every choice: the address tells nobody when it changes. */
const picks = createStore(0)
export const guidePickStore = () => picks

/** The member's choice, else what a guide recommends. */
export function guidePick(key: string): string | null {
  const chosen = new URLSearchParams(location.search).get(key)
  if (chosen) return chosen
  const links = Object.values(guideStore.get().docs)
    .flatMap(({ markdown }) => parseGuide(markdown).sections)
    .flatMap(({ lines }) => lines)
    .flatMap(linksOf)
    .flatMap(({ link }) => (link.kind === 'pick' && link.key === key && link.recommended ? [link] : []))
  return links[0]?.value ?? null
}

export function setGuidePick(key: string, value: string) {
  const url = new URL(location.href)
  url.searchParams.set(key, value)
  history.replaceState(history.state, '', url)
  picks.set(count => count + 1)
}
