/*
 * Holds the open conversations by session id and passes a job to the one it belongs to. A first
 * job opens a session, later ones find it, and an error in a round ends it. Ended sessions leave
 * the map through the callback given to Session.open.
 */
import { rmSync } from 'node:fs'
import type { LocalAiJob } from './localAiJob'
import { Session, type SessionOptions } from './session'
import type { OnPiece, RoundAnswer } from './streamedAnswer'

export type LocalSessions = ReturnType<typeof createLocalSessions>

/** The conversations that this computer holds for the server. */
export function createLocalSessions(options: SessionOptions) {
  rmSync(options.dir, { recursive: true, force: true, maxRetries: 3 }) // left by an end in the middle
  const open = new Map<string, Session>()
  const opening = new Set<string>()
  /** Told apart: a conversation that was opening when all were ended must not outlive them. */
  let stops = 0

  async function sessionFor(job: LocalAiJob): Promise<Session> {
    const known = open.get(job.session)
    if (known) return known
    if (!job.first) throw new Error('this conversation is no longer on this computer')
    const stopsBefore = stops
    opening.add(job.session)
    try {
      const session: Session = await Session.open(options, job, () => {
        // Compared by identity, so the late end of an old session cannot remove a newer one with
        // the same id.
        if (open.get(job.session) === session) open.delete(job.session)
      })
      open.set(job.session, session)
      // After the session is in the map, so that its end can take it out again.
      if (stops !== stopsBefore) session.end()
      return session
    } finally {
      opening.delete(job.session)
    }
  }

  return {
    ids: () => [...new Set([...open.keys(), ...opening])],

    async answer(job: LocalAiJob, onPiece: OnPiece): Promise<RoundAnswer> {
      const session = await sessionFor(job)
      try {
        return await session.ask(job, onPiece)
      } catch (error) {
        session.end()
        throw error
      }
    },
    keepOnly(ids: string[]) {
      // Goes over a copy, as ending a session changes the map. Those still opening are not
      // touched.
      for (const [id, session] of [...open]) if (!ids.includes(id)) session.end()
    },
    endAll() {
      stops++
      for (const session of [...open.values()]) session.end()
    },
  }
}
