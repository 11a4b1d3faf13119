// What was found in a project, as the server last told it.

import { pathTo } from '../../../../../shared/server/pathTo'
import type { Project } from '../../../../../shared/server/projects'
import type { GetHubResult } from '../../../../bridge/videoResult'
import { api } from '../../state/api'
import { bridge } from '../../state/bridge'
import { onForgotten } from '../../state/member'

export type ResultAnswer<Result = GetHubResult> = { result: Result | null; choices: unknown }

const cache = new Map<string, { at: number; answer: ResultAnswer<unknown> }>()
onForgotten(() => cache.clear())

/** The last answer, when the project has not changed since. */
export function knownResult<Result = GetHubResult>({ id, updatedAt }: Project): ResultAnswer<Result> | null {
  const known = cache.get(id)
  return known?.at === updatedAt ? (known.answer as ResultAnswer<Result>) : null
}

/** Keeps what the member just chose, so that the next look at the project starts with it. */
export function rememberChoices(id: string, choices: unknown) {
  const known = cache.get(id)
  if (known) cache.set(id, { ...known, answer: { ...known.answer, choices } })
}

/**
 * Shows what is known at once and the server's answer once it differs. Answers the way to stop; screens read again
 * whenever the project's `updatedAt` changes. `newerChoices`: what the member chose that no answer to a question asked
 * now can know of; it takes the place of the answered choices.
 */
export function readResult<Result = GetHubResult>(
  project: Project,
  show: (answer: ResultAnswer<Result>) => void,
  newerChoices: () => unknown = () => undefined,
): () => void {
  const { id, updatedAt } = project
  let live = true
  let shownText: string | null = null
  const showNew = ({ result, choices }: ResultAnswer<unknown>) => {
    const text = JSON.stringify([result, choices])
    if (!live || text === shownText) return
    shownText = text
    show({ result: result as Result | null, choices })
  }

  const known = knownResult(project)
  if (known) showNew(known)
  else {
    bridge()
      .syncedResult(id)
      .then(synced => {
        if (synced?.at === updatedAt && shownText === null) showNew(synced)
      })
      .catch(() => {})
  }
  api('GET', pathTo('/api/projects/:id', { id }))
    .then(({ result = null, choices = null }) => {
      const answer = { result, choices: newerChoices() ?? choices }
      if (updatedAt >= (cache.get(id)?.at ?? 0)) cache.set(id, { at: updatedAt, answer })
      showNew(answer)
    })
    .catch(() => {})
  return () => {
    live = false
  }
}
