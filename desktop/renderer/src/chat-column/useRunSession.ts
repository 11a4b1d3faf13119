// A run of the agent, read from the server and drawn again: earlier tries of a message, and turns kept in short form.
import { useEffect, useState } from 'react'
import { AgentRecorder, type Facts } from '../../../../kits/chat-view/agentRecorder'
import type { TurnView } from '../../../../kits/chat-view/turnRows'
import type { AnswerOf } from '../../../../shared/server/contract'
import { pathTo } from '../../../../shared/server/pathTo'
import { api } from '../state/api'
import { langNow } from '../state/lang'
import { stringsFor } from '../words/useStrings'
import { failureWords, recorderWords } from './messages'

/**
 * Counted from the end of one read to the start of the next, so slow reads do not pile up.
 */
const POLL_MS = 1000

type RunRead = AnswerOf<'GET /api/runs/:run'>
export type RunSession = { view: TurnView; facts: Facts; pictures: string }

/**
 * Reads the run once and adds it to what `before` holds. A failure answers `before` unchanged: a
 * run already known stays on show and is asked for again, while a failed first read gives null,
 * which ends the polling and counts as missing.
 */
async function readServer(id: string, before: RunRead | null): Promise<RunRead | null> {
  // Asks only for live events after the last one held: with 5, 6 and 7 in hand it sends 7, with
  // none it sends 0.
  const after = before?.live.at(-1)?.seq ?? 0
  try {
    const read = (await api('GET', pathTo('/api/runs/:run', { run: id, after }))) as RunRead
    if (read.run.state !== 'running') return { ...read, live: [] }
    // While the number of `events` stays the same, new live events are appended. When it changes,
    // say from 2 to 3, the gathered ones give way to those just read. Without `before` the
    // comparison is true, so `before!` is not touched.
    const isGrown = before?.events.length !== read.events.length
    return { ...read, live: isGrown ? read.live : [...before!.live, ...read.live] }
  } catch {
    return before
  }
}

/**
 * Replays the whole run into a new recorder at every read. Status events are skipped, and deltas
 * count only in a run of kind `make`.
 */
function sessionOf(id: string, { run, events, live }: RunRead): RunSession {
  let rows = 0
  // Rows keep their ids from one reading to the next, and what the member opened stays open.
  const recorder = new AgentRecorder(recorderWords, () => `flow-${++rows}`)
  for (const { kind, text } of [...events, ...live]) {
    if (kind === 'thought') recorder.progress('status', stringsFor(langNow()).runs.thought(Number(text)))
    else if (kind === 'error') recorder.progress(kind, failureWords(text))
    else if (kind !== 'status' && (kind !== 'delta' || run.kind === 'make')) recorder.progress(kind, text)
  }
  const view = run.state === 'running' ? recorder.view() : recorder.whole('')
  return { view, facts: recorder.facts, pictures: `run-image/${id}` }
}

export function useRunSession(id: string | null): { session: RunSession | null; missing: boolean } {
  const [known, setKnown] = useState<{ id: string; session: RunSession | null } | null>(null)
  useEffect(() => {
    if (id === null) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isOpen = true
    async function read(before: RunRead | null) {
      const run = await readServer(id!, before)
      // An answer that arrives after the id has changed or the component is gone must neither be
      // shown nor start another timer.
      if (!isOpen) return
      setKnown({ id: id!, session: run && sessionOf(id!, run) })
      if (run?.run.state === 'running') timer = setTimeout(() => void read(run), POLL_MS)
    }
    void read(null)
    return () => {
      isOpen = false
      clearTimeout(timer)
    }
  }, [id])
  // After a change of id the state still holds the former run. Until the first answer for the new
  // one, the session is null and `missing` is false, which means loading.
  const isKnown = known?.id === id
  return { session: isKnown ? known.session : null, missing: isKnown && known.session === null }
}
