import { createHash } from 'node:crypto'
import { isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { readJson } from '../base/jsonFiles'
import { report } from '../base/report'

type Note = { id: string; of: string }

/** Remembers whose token is stored, so that a member is known again without asking the server. */
export function createAccount(file: string, token: () => string | null) {
  let note = readNote(file)
  const tokenDigest = () => {
    const current = token()
    return current === null ? null : createHash('sha256').update(current).digest('hex')
  }

  return {
    /** Null when signed out, and after a sign-in until the server has told who it is. */
    member: (): string | null => (note && note.of === tokenDigest() ? note.id : null),

    note(member: unknown) {
      const of = tokenDigest()
      if (!of || !isRecord(member) || typeof member.id !== 'string') return
      if (note?.id === member.id && note.of === of) return
      note = { id: member.id, of }
      try {
        writeAtomic(file, JSON.stringify(note))
      } catch (error) {
        report('Saving who is signed in', error)
      }
    },
  }
}

function readNote(file: string): Note | null {
  const raw = readJson(file)
  if (!isRecord(raw) || typeof raw.id !== 'string' || typeof raw.of !== 'string') return null
  return { id: raw.id, of: raw.of }
}
