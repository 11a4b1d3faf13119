import type { Language } from '../../shared/vocabulary'
import { type ColourName, colourWord } from './colours'

/** What could be done with something that was found: wishes that the scripted agent can fulfil when one is picked. */
export function ideasFor(
  title: string,
  { hasWords, colour, names }: { hasWords: boolean; colour: ColourName; names: Language },
): string[] {
  const word = colourWord(colour === 'yellow' ? 'pink' : 'yellow', names)
  if (names === 'zh')
    return [hasWords ? `把「${title}」换成${word}` : `把「${title}」缩小一点`, `把「${title}」放大一点`]
  return [`Make “${title}” ${hasWords ? word.toLowerCase() : 'smaller'}`, `Make “${title}” bigger`]
}
