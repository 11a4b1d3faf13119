import { availableParallelism } from 'node:os'

export const makesFor = (processors: number) => Math.min(8, Math.max(1, Math.floor(processors / 3)) * 4)
const MAKES = makesFor(availableParallelism())

export type MakeWay = 'api' | 'claude-code'
export type RunningTask = { kind: string; way?: MakeWay }

// Whether the export queue may start one more task: one of every other kind at a time, makes many at a time
// as long as they are made the same way.
export function room(kind: string, running: RunningTask[], way: MakeWay, makes = MAKES): boolean {
  const runningMakes = running.filter(task => task.kind === 'effect-make')
  if (kind !== 'effect-make') return runningMakes.length === running.length
  return runningMakes.length < makes && runningMakes.every(task => task.way === way)
}
