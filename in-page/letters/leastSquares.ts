// Equations for six unknowns, made from many samples.

const SIZE = 6
const ROW = SIZE + 1

/** The sums of the products of the samples' features, and in the last column those with their values. */
export type Equations = Float64Array
export const equations = (): Equations => new Float64Array(SIZE * ROW)

/** Each of the unknowns is held near to 0, by so much. */
export function begin(sums: Equations, holdAt: (unknown: number) => number) {
  sums.fill(0)
  for (let at = 0; at < SIZE; at++) sums[at * ROW + at] = holdAt(at)
}

export function addSample(sums: Equations, features: Float64Array, value: number) {
  for (let row = 0; row < SIZE; row++) {
    const factor = features[row]!
    for (let column = row; column < SIZE; column++) sums[row * ROW + column]! += factor * features[column]!
    sums[row * ROW + SIZE]! += factor * value
  }
}

/** Puts the unknowns into `found`. False where the samples don't tell them. */
export function solve(sums: Equations, found: Float64Array): boolean {
  for (let row = 1; row < SIZE; row++) {
    for (let column = 0; column < row; column++) sums[row * ROW + column] = sums[column * ROW + row]!
  }
  for (let column = 0; column < SIZE; column++) {
    bringLargestUp(sums, column)
    if (Math.abs(sums[column * ROW + column]!) < 1e-9) return false
    for (let row = column + 1; row < SIZE; row++) {
      const factor = sums[row * ROW + column]! / sums[column * ROW + column]!
      for (let at = column; at < ROW; at++) sums[row * ROW + at]! -= factor * sums[column * ROW + at]!
    }
  }
  for (let row = SIZE - 1; row >= 0; row--) {
    let value = sums[row * ROW + SIZE]!
    for (let at = row + 1; at < SIZE; at++) value -= sums[row * ROW + at]! * found[at]!
    found[row] = value / sums[row * ROW + row]!
  }
  return true
}

function bringLargestUp(sums: Equations, column: number) {
  let largest = column
  for (let row = column + 1; row < SIZE; row++) {
    if (Math.abs(sums[row * ROW + column]!) > Math.abs(sums[largest * ROW + column]!)) largest = row
  }
  if (largest === column) return
  for (let at = column; at < ROW; at++) {
    const value = sums[column * ROW + at]!
    sums[column * ROW + at] = sums[largest * ROW + at]!
    sums[largest * ROW + at] = value
  }
}
