/** By whole characters: half an emoji would come back from the disk as another name. */
export function cutName(name: string, most: { chars?: number; bytes: number }): string {
  let text = ''
  let bytes = 0
  for (const character of name) {
    bytes += Buffer.byteLength(character)
    if (text.length + character.length > (most.chars ?? Infinity) || bytes > most.bytes) break
    text += character
  }
  return text
}
