import type { Language } from '../../shared/vocabulary'
import { type ColourName, colourWord } from './colours'

const BRIGHT: ColourName[] = ['yellow', 'pink', 'white']

/** What could be done with something that was found: wishes that the scripted agent can fulfil when one is picked. */
export function ideasFor(
  title: string,
  { hasWords, colour, names }: { hasWords: boolean; colour: ColourName; names: Language },
): string[] {
  const colours = BRIGHT.filter(name => name !== colour).slice(0, 2)
  if (names === 'zh') {
    const wishes = hasWords ? colours.map(name => `换成${colourWord(name, names)}`) : ['放大一点', '缩小一点']
    return wishes.map(wish => `把「${title}」${wish}`)
  }
  return (hasWords ? colours : ['bigger', 'smaller']).map(wish => `Make “${title}” ${wish}`)
}
