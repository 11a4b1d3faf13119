// Brings the fonts that letters are compared with into the page.

const AT_ONCE = 16

/** The source of an installed font, which has that name itself. */
export const installedFont = (name: string) => `local("${name.replace(/["\\]/g, '\\$&')}")`

/** False for a font that is damaged, or no longer installed. */
export async function loadFont(family: string, source: string | Uint8Array<ArrayBuffer>): Promise<boolean> {
  try {
    const face = new FontFace(family, source, { weight: '1 1000', stretch: '50% 200%' })
    // biome-ignore lint/suspicious/noExplicitAny: fonts of a document are not among the types that Node's tests know
    ;(globalThis as any).document.fonts.add(await face.load())
    return true
  } catch {
    return false
  }
}

/** What a font of a list is called in the page. */
export const familyAt = (index: number) => `f${index}`

/**
 * The places of those fonts that could be loaded, each as soon as it is its turn. No further ones are loaded once the
 * time is over. Fonts without a source are passed over.
 */
export async function* loadInTime(
  sources: readonly (string | null)[],
  budgetMs: number,
): AsyncGenerator<number> {
  const startedMs = performance.now()
  const wanted = sources.flatMap((source, index) => (source === null ? [] : { source, index }))
  for (let first = 0; first < wanted.length; first += AT_ONCE) {
    if (performance.now() - startedMs >= budgetMs) return
    const some = wanted.slice(first, first + AT_ONCE)
    const isLoaded = await Promise.all(some.map(({ source, index }) => loadFont(familyAt(index), source)))
    for (const [place, { index }] of some.entries()) if (isLoaded[place]) yield index
  }
}
