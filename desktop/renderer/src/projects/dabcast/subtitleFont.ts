// The font of the plain captions, as the page draws with it.
import { useCallback, useEffect, useState } from 'react'
import type { NamesLanguage } from '../../../../bridge/account'
import type { FontChoice, FontEntry, ProjectFonts } from '../../../../bridge/fonts'
import { isWindows } from '../../lib/platform'
import { bridge, ryAddress } from '../../state/bridge'

/**
 * Escapes quotes and backslashes, so that a name such as My "A" stays one CSS string.
 */
const quote = (text: string) => `"${text.replace(/["\\]/g, '\\$&')}"`
/** Faces that the page has loaded itself have names of their own: one of the same family may be installed too. */
const loadedName = (family: string, from: FontChoice['from']) => `LQ ${from} ${family}`
/**
 * The face loaded by the page comes first, then an installed family of that name: "LQ workspace
 * Inter", "Inter".
 */
export const cssOf = (family: string, from: FontChoice['from']) =>
  `${quote(loadedName(family, from))}, ${quote(family)}`
export const plainCss = (family: string) => `${quote(family)}, sans-serif`

const defaultFamily = (language: NamesLanguage) =>
  isWindows
    ? { zh: 'Microsoft YaHei', en: 'Arial' }[language]
    : { zh: 'Hiragino Sans GB', en: 'Helvetica Neue' }[language]

/**
 * Shared by all uses of the hook, since document.fonts is shared too. Without it each refresh
 * would add the same faces again.
 */
const loaded = new Set<string>()

function loadFaces({ family, faces }: FontEntry, from: FontChoice['from']) {
  for (const { url, local, weight, italic } of faces) {
    // A url wins over a local name; a face with neither is skipped below.
    const source = url ? `url(${quote(ryAddress(url))})` : local && `local(${quote(local)})`
    const key = [from, family, url ?? local, weight, italic].join('|')
    if (!source || loaded.has(key)) continue
    loaded.add(key)
    const face = new FontFace(loadedName(family, from), source, {
      weight: String(weight),
      style: italic ? 'italic' : 'normal',
    })
    document.fonts.add(face)
    face.load().catch(() => document.fonts.delete(face)) // the next font of the list is drawn
  }
}

export type SubtitleFont = ReturnType<typeof useSubtitleFont>

export function useSubtitleFont(projectId: string, language: NamesLanguage) {
  const [fonts, setFonts] = useState<ProjectFonts | null>(null)
  const refresh = useCallback(async () => {
    const answer = await bridge().projectFonts(projectId, language)
    if (!answer) return
    for (const entry of answer.workspace) loadFaces(entry, 'workspace')
    const { choice, missing, system } = answer
    // Of the system fonts only the chosen one is loaded, while workspace fonts are all loaded
    // because the picker draws each in its own face.
    const chosen =
      choice?.from === 'system' && !missing && system.find(({ family }) => family === choice.family)
    if (chosen) loadFaces(chosen, 'system')
    // Set after the faces are registered, so the render that names them can find them.
    setFonts(answer)
  }, [projectId, language])
  useEffect(() => void refresh().catch(() => {}), [refresh]) // until it answers, the default is drawn

  const fallback = fonts?.fallback ?? defaultFamily(language)
  // A missing font is left out of the css, though fonts still carries the choice for the picker's
  // warning.
  const choice = fonts && !fonts.missing ? fonts.choice : null
  return {
    fonts,
    fallback,
    css: `${choice ? `${cssOf(choice.family, choice.from)}, ` : ''}${plainCss(fallback)}`,
    refresh,
    async set(next: FontChoice | null) {
      await bridge().projectFontSet(projectId, next)
      // The new choice shows only through this answer, which also loads its faces.
      await refresh()
    },
  }
}
