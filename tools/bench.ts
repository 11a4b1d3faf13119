// `npm run bench [word]`: every row of tools/bench, or those whose file name holds the word.

import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { BenchRow, BenchRows } from './benchRow'
import { buildAll } from './build'

const ROUNDS = 5
const rowDir = fileURLToPath(new URL('./bench', import.meta.url))

/**
 * Sorts a copy. Of five values it takes the third, of an even number the upper one of the middle
 * two.
 */
const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
/**
 * Three digits are enough to compare: 123.4 is shown as 123, and 0.01234 as 0.0123.
 */
const shown = (value: number) => (value >= 100 ? value.toFixed(0) : value.toPrecision(3))

async function measure({ name, unit, ours, against, rounds = ROUNDS, close }: BenchRow) {
  try {
    // One run of each side is thrown away, so that the cost of a first use does not count.
    await ours()
    await against.measure()
    const own: number[] = []
    const other: number[] = []
    // The two sides take turns, so that a slow spell of the computer meets both.
    for (let round = 0; round < rounds; round++) {
      own.push(await ours())
      other.push(await against.measure())
    }
    return {
      what: name,
      Lumaquill: `${shown(median(own))} ${unit}`,
      against: `${shown(median(other))} ${unit} (${against.name})`,
      ratio: shown(median(own) / median(other)),
    }
  } finally {
    // Runs also when a measurement throws, so no server or folder of a row is left behind.
    await close?.()
  }
}

await buildAll()
const word = process.argv[2] ?? ''
const table = []
for (const file of readdirSync(rowDir).sort()) {
  if (!file.includes(word)) continue
  const { rows } = (await import(pathToFileURL(join(rowDir, file)).href)) as { rows: BenchRows }
  for (const open of rows) {
    // Opened just before it is measured and closed by measure, so the rows do not disturb each
    // other.
    const row = await open()
    console.log(`${row.name} …`)
    table.push(await measure(row))
  }
}
console.table(table)
