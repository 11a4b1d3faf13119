/**
 * Solves A x = b by elimination. The damping keeps the steps short; an unknown that the equations say nothing about
 * stays 0.
 */
export function solve(a: readonly (readonly number[])[], b: readonly number[], damping: number): number[] {
  const count = b.length
  const rows = a.map((row, index) => {
    // The right side rides along as an extra column of a copy, so the caller can solve the same
    // matrix again with another damping.
    const damped = [...row, b[index]!]
    // A diagonal of 2 at damping 0.05 becomes 2.1. An empty row gets 1e-9, still above the limit
    // of isNothing, and its unknown comes out as 0 / 1e-9 = 0.
    damped[index] = row[index]! * (1 + damping) + 1e-9
    return damped
  })
  for (let column = 0; column < count; column++) {
    // Dividing by the largest entry left keeps rounding errors small.
    let pivot = column
    for (let row = column + 1; row < count; row++) {
      if (Math.abs(rows[row]![column]!) > Math.abs(rows[pivot]![column]!)) pivot = row
    }
    ;[rows[column], rows[pivot]] = [rows[pivot]!, rows[column]!]
    const top = rows[column]!
    if (isNothing(top[column]!)) continue
    for (const row of rows.slice(column + 1)) {
      const share = row[column]! / top[column]!
      if (share !== 0) for (let k = column; k <= count; k++) row[k]! -= share * top[k]!
    }
  }
  const solution = new Array<number>(count).fill(0)
  // Runs upwards because each row needs the unknowns after its own.
  for (let row = count - 1; row >= 0; row--) {
    const { [row]: pivot, [count]: right } = rows[row]! as { [index: number]: number }
    if (isNothing(pivot!)) continue
    let rest = right!
    for (let k = row + 1; k < count; k++) rest -= rows[row]![k]! * solution[k]!
    solution[row] = rest / pivot!
  }
  return solution
}

const isNothing = (pivot: number) => Math.abs(pivot) < 1e-12
