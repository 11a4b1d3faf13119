// A font that does not come fails nothing: the browser draws with another. Whoever looks at the page has to be told.

import { fontRules } from './pageFiles'
import { readable } from './readable'

/** Of the template's fonts, which the page loads by itself. */
const toldByPage = new Set<string>()

/** The files whose letters are drawn in other fonts now, or the families of those that come from no file. */
export const missingFonts = (): string[] => [
  ...new Set([...toldByPage, ...[...document.fonts].filter(({ status }) => status === 'error').map(fileOf)]),
]

function fileOf({ family, weight, style }: FontFace): string {
  const rule = fontRules().find(({ style: its }) => {
    const given = (name: string) => its.getPropertyValue(name) || 'normal'
    return (
      plain(given('font-family')) === plain(family) &&
      given('font-weight') === weight &&
      given('font-style') === style
    )
  })
  const addresses = [...(rule?.style.getPropertyValue('src') ?? '').matchAll(/url\("?([^")]*)/g)]
  const files = addresses.flatMap(([, address = '']) =>
    address.startsWith('data:') ? [] : nameIn(new URL(address, document.baseURI)),
  )
  return files[0] ?? plain(family)
}

const plain = (name: string) => name.replaceAll(/["']/g, '')
const nameIn = ({ pathname }: URL) => readable(pathname.split('/').at(-1)!)

if (new URLSearchParams(location.search).has('export')) {
  addEventListener('message', ({ data }) => {
    const [, file] = /^font: (.*?): /.exec(data?.type === 'sceneforge-error' ? data.message : '') ?? []
    if (file) toldByPage.add(file.split('/').at(-1)!)
  })
} else {
  document.fonts.addEventListener('loadingerror', ({ fontfaces }) => {
    for (const face of fontfaces)
      parent.postMessage({ type: 'sceneforge-error', message: `font: ${fileOf(face)}: did not load` }, '*')
  })
}
