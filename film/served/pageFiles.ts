// Fonts and pictures that a page needs for what it shows. The browser draws without those that are still on their way,
// and tells nobody.

const PATIENCE_MS = 20_000
const PAINTED = ['background-image', 'mask-image', 'border-image-source', 'list-style-image', 'content']
const URLS = /url\((?:(&quot;|["'])(.*?)\1|([^"')]*))\)/g

/** Kept with their pictures: the browser holds on to what somebody still has. */
const pictures = new Map<string, { image: HTMLImageElement; loaded: Promise<unknown> }>()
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

/** All that decides how the page looks, as text. Style rules that code adds stand in no elements. */
export type Markup = { elements: string; rules: string }

export function markup(): Markup {
  const elements = [...document.body.children]
    .filter(element => element.tagName !== 'SCRIPT')
    .map(element => (element.matches('canvas[layoutsubtree]') ? element.innerHTML : element.outerHTML))
  const sheets = [...document.styleSheets, ...document.adoptedStyleSheets]
  return { elements: elements.join(''), rules: sheets.flatMap(rulesOf).join('') }
}

/** A style sheet of those who draw the page, which is no part of its look. */
export function ownStyle(text = ''): HTMLStyleElement {
  const style = document.createElement('style')
  style.dataset.lumaquill = ''
  style.textContent = text
  return style
}

function rulesOf(sheet: CSSStyleSheet): string[] {
  if ((sheet.ownerNode as HTMLElement | null)?.dataset.lumaquill === '') return []
  try {
    return [...sheet.cssRules].filter(rule => !(rule instanceof CSSFontFaceRule)).map(rule => rule.cssText)
  } catch {
    return [] // a sheet from elsewhere, which nobody may read
  }
}

/** Waits until everything that the markup names can be drawn. What does not come is told by `missingPicture`. */
export async function filesLoaded({ elements, rules }: Markup): Promise<void> {
  void document.body.offsetHeight // only laying the page out asks for its fonts
  const waiting: Promise<unknown>[] = [...onTheirWay]
  if (document.fonts.status === 'loading') waiting.push(document.fonts.ready)
  const text = elements.replace(/<style.*?<\/style>/gs, '').replaceAll('&amp;', '&') + rules
  const addresses = [...text.matchAll(URLS)].map(match => match[2] ?? match[3]!)
  for (const image of document.querySelectorAll('image, feImage')) addresses.push(hrefOf(image))
  for (const address of new Set(addresses)) {
    if (!address || address.startsWith('#') || pictures.has(address)) continue
    const image = new Image()
    image.src = address
    const loaded = image.decode().catch(() => failed.add(image.src))
    pictures.set(address, { image, loaded })
    waiting.push(loaded)
  }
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
