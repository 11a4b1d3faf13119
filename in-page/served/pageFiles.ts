// Fonts and pictures that a page needs for what it shows. The browser draws without those that are still on their way,
// and tells nobody.

const PATIENCE_MS = 20_000
const PAINTED = ['background-image', 'mask-image', 'border-image-source', 'list-style-image', 'content']
const URLS = /url\((?:(&quot;|["'])(.*?)\1|([^"')]*))\)/g

/** Kept with their pictures: the browser holds on to what somebody still has. */
const pictures = new Map<string, HTMLImageElement>()
const seen = new WeakMap<HTMLImageElement, string>()
const failed = new Set<string>()

const onTheirWay = new Set<Promise<unknown>>()

/** Pictures that code loads to paint with them stand nowhere in the page. */
export function watchPictures() {
  const source = Object.getOwnPropertyDescriptor(HTMLImageElement.prototype, 'src')!
  Object.defineProperty(HTMLImageElement.prototype, 'src', {
    ...source,
    set(this: HTMLImageElement, address: string) {
      source.set!.call(this, address)
      if (this.complete) return
      const ended = new Promise(resolve => {
        for (const end of ['load', 'error']) this.addEventListener(end, resolve, { once: true })
      })
      onTheirWay.add(ended)
      ended.then(() => onTheirWay.delete(ended))
    },
  })
}

/** Nearly all that decides how the page looks, as text. Style rules that code adds stand in no elements. */
export type Markup = { elements: string; rules: string }

export function markup(): Markup {
  const elements = [...document.body.children]
    .filter(element => element.tagName !== 'SCRIPT')
    .map(element => (element.matches('canvas[layoutsubtree]') ? element.innerHTML : element.outerHTML))
  const rules = allRules().flatMap(rule => (isFont(rule) ? [] : rule.cssText))
  return { elements: elements.join(''), rules: rules.join('') }
}

/** Shadow trees and highlighted words stand in no markup. */
export const showsMoreThanMarkup = () =>
  CSS.highlights.size > 0 || [...document.body.querySelectorAll('*')].some(element => element.shadowRoot)

/** A style sheet of those who draw the page, which is no part of its look. */
export function ownStyle(text = ''): HTMLStyleElement {
  const style = document.createElement('style')
  style.dataset.lumaquill = ''
  style.textContent = text
  return style
}

function rulesOf(sheet: CSSStyleSheet): CSSRule[] {
  if ((sheet.ownerNode as HTMLElement | null)?.dataset.lumaquill === '') return []
  try {
    return [...sheet.cssRules]
  } catch {
    return [] // a sheet from elsewhere, which nobody may read
  }
}
const allRules = () => [...document.styleSheets, ...document.adoptedStyleSheets].flatMap(rulesOf)
const isFont = (rule: CSSRule): rule is CSSFontFaceRule => rule instanceof CSSFontFaceRule
export const fontRules = () => allRules().filter(isFont)

/** Waits until everything that the markup names can be drawn. What does not come is told by `missingPicture`. */
export async function filesLoaded({ elements, rules }: Markup): Promise<void> {
  void document.body.offsetHeight // only laying the page out asks for its fonts
  const waiting: Promise<unknown>[] = [...onTheirWay]
  if (document.fonts.status === 'loading') waiting.push(document.fonts.ready)
  const text = elements.replace(/<style.*?<\/style>/gs, '').replaceAll('&amp;', '&') + rules
  const load = (address: string, way: keyof typeof held) => {
    const key = `${way} ${address}`
    if (!address || address.startsWith('#') || pictures.has(key)) return
    if (!address.startsWith('data:')) hold(address, way)
    const image = new Image()
    image.crossOrigin = way === 'mask' ? 'anonymous' : null
    image.src = address
    pictures.set(key, image)
    waiting.push(image.decode().catch(() => failed.add(image.src)))
  }
  for (const match of text.matchAll(URLS))
    for (const way of waysAt(text, match.index)) load(match[2] ?? match[3]!, way)
  for (const image of document.querySelectorAll('image, feImage')) load(hrefOf(image), 'background')
  for (const image of document.images) {
    const address = addressOf(image)
    if (!address || seen.get(image) === address) continue
    seen.set(image, address)
    image.loading = 'eager' // out of sight for the browser is not out of the picture
    waiting.push(image.decode().catch(() => addressOf(image) === address && failed.add(address)))
  }
  if (waiting.length === 0) return
  await Promise.race([Promise.all(waiting), new Promise(resolve => setTimeout(resolve, PATIENCE_MS))])
}

/**
 * The browser asks for masks in another way than for other pictures, and forgets a file that came in the one way when
 * it comes in the other. Whatever a style still has stays.
 */
const held = { background: new Set<string>(), mask: new Set<string>() }
const holder = ownStyle()

function hold(address: string, way: keyof typeof held) {
  held[way].add(`url(${JSON.stringify(address)})`)
  const [backgrounds, masks] = [held.background, held.mask].map(all => [...all].join() || 'none')
  holder.textContent = `html::after { content: ''; position: fixed; width: 0; height: 0;
    background-image: ${backgrounds}; mask-image: ${masks} }`
  if (!holder.isConnected) document.head.append(holder)
  void document.body.offsetHeight
}

/** By the property that an address stands in. A variable may go anywhere. */
function waysAt(text: string, at: number): (keyof typeof held)[] {
  const [, property = ''] = /([\w-]+):[^;{}]*$/.exec(text.slice(Math.max(0, at - 500), at)) ?? []
  if (property.startsWith('--')) return ['background', 'mask']
  return /mask|shape-outside/.test(property) ? ['mask'] : ['background']
}

const addressOf = (image: HTMLImageElement) => image.currentSrc || image.src
const hrefOf = (image: Element) => image.getAttribute('href') ?? image.getAttribute('xlink:href') ?? ''

/** The address of a picture that the page should show now and cannot. */
export function missingPicture(): string | null {
  if (failed.size === 0) return null
  for (const element of document.body.querySelectorAll('*')) {
    if (element.getClientRects().length === 0) continue
    const shown = [null, '::before', '::after'].flatMap(part => {
      const style = getComputedStyle(element, part)
      return PAINTED.flatMap(name =>
        [...style.getPropertyValue(name).matchAll(URLS)].map(match => match[2] ?? match[3]!),
      )
    })
    if (element instanceof HTMLImageElement) shown.push(addressOf(element))
    if (element instanceof SVGImageElement) shown.push(new URL(hrefOf(element), document.baseURI).href)
    const missing = shown.find(address => failed.has(address))
    if (missing) return missing
  }
  return null
}
