import type { fitFaces } from '../../../in-page/letters/fitFaces'
import type { fitFonts } from '../../../in-page/letters/fitFonts'
import { callOf, openPage, type PageHandle } from './link'

type LetterFunctions = { fitFonts: typeof fitFonts; fitFaces: typeof fitFaces }

/**
 * Compares letters in a page that has these font files, by their addresses. Null when that fails or takes too long: the
 * words then go without a font.
 */
export async function askLetterPage<Name extends keyof LetterFunctions>(
  name: Name,
  ask: Parameters<LetterFunctions[Name]>[0],
  files: Record<string, string>,
  mostMs: number,
): Promise<Awaited<ReturnType<LetterFunctions[Name]>> | null> {
  let page: PageHandle | undefined
  let timer: NodeJS.Timeout | undefined
  try {
    page = await openPage({ html: '<!doctype html><meta charset="utf-8">', files })
    const late = new Promise<null>(resolve => {
      timer = setTimeout(() => resolve(null), mostMs)
    })
    const answer = page.evaluate(await callOf(name, ask)) as ReturnType<LetterFunctions[Name]>
    return await Promise.race([answer, late])
  } catch {
    return null
  } finally {
    clearTimeout(timer)
    await page?.close().catch(() => {})
  }
}
