/** The groups of full cells that touch each other by their sides, on a grid that is laid out row by row. */
export function connected(count: number, columns: number, isFull: (cell: number) => boolean): number[][] {
  const taken = new Uint8Array(count)
  const pieces: number[][] = []
  for (let start = 0; start < count; start++) {
    if (taken[start] || !isFull(start)) continue
    const piece = [start]
    taken[start] = 1
    for (const cell of piece) {
      const x = cell % columns
      for (const next of [
        cell - columns,
        cell + columns,
        x > 0 ? cell - 1 : -1,
        x < columns - 1 ? cell + 1 : -1,
      ]) {
        if (next < 0 || next >= count || taken[next] || !isFull(next)) continue
        taken[next] = 1
        piece.push(next)
      }
    }
    pieces.push(piece)
  }
  return pieces
}
