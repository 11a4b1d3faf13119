// Words typed into a picture's element until they are saved, by its effect. A save may fail, and the window may close.
import { KEPT, keptById } from '../../state/kept'

const words = keptById(KEPT.elementWords)

export function unsavedWords(effect: string): string | null {
  const text = words.read(effect)
  return typeof text === 'string' ? text : null
}
export const keepWords = (effect: string, text: string) => words.write(effect, text)
export const dropWords = (effect: string) => words.drop(effect)
