import { join } from 'node:path'
import { readEffectFile } from '../../../../shared/node/readEffectFile'

export const effectFile = (dir: string, name: string) => join(dir, ...name.split('/'))

/** A record of an effect folder; the agent hears what is wrong with one that cannot be read. */
export function readEffectJson<Value>(dir: string, name: string): Value {
  const file = readEffectFile(dir, name)
  if (file && 'value' in file) return file.value as Value
  const where = file?.problem.line ? ` (line ${file.problem.line})` : ''
  throw new Error(`${name}${where}: ${file?.problem.message ?? 'missing'}`)
}
