/** A piece of an address as people write it. The code of an effect may hold "100%.png", which nobody encoded. */
export function readable(piece: string): string {
  try {
    return decodeURIComponent(piece)
  } catch {
    return piece
  }
}
