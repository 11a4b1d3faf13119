import { asList, isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { readJson } from '../base/jsonFiles'
import { orReport } from '../base/report'

/** A run of the server's agent that makes an effect, and what the effect is for. */
export type MakeRun = { run: string; message: string; project: string; style: string; title: string }

/** The runs that somebody here waits for. `left` are those of an earlier start, which a crash left alone. */
export function createMakeRuns(file: string) {
  const left = asList(readJson(file)).filter(isMakeRun)
  const open = new Set(left)
  const save = async () => writeAtomic(file, JSON.stringify([...open]))
  const kept = () => void save().catch(orReport('Noting the effects that are being made', undefined))
  return {
    left,
    add(run: MakeRun) {
      open.add(run)
      kept()
    },
    remove(run: MakeRun) {
      open.delete(run)
      kept()
    },
  }
}

const isMakeRun = (raw: unknown): raw is MakeRun =>
  isRecord(raw) &&
  [raw.run, raw.message, raw.project, raw.style, raw.title].every(value => typeof value === 'string')
