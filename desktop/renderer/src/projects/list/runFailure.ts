// Why the last run of a project failed, in the member's words.
import type { Project } from '../../../../../shared/server/projects'
import { isPicture, useProjectLocal } from '../../state/projects'
import { knownFailure } from '../../tasks/errorWords'
import type { Strings } from '../../words/tables'
import { forPicture, useFailureText, useStrings } from '../../words/useStrings'

/** The words of the project's own kind. */
export function useProjectStrings(project: Project): Strings {
  const t = useStrings()
  return isPicture(project) ? forPicture(t) : t
}

/** What failed on this computer. An error's own text helps no member, so it gets the general words. */
export function useLocalFailure(project: Project): string | null {
  const t = useProjectStrings(project)
  const { failure } = useProjectLocal(project.id)
  return failure ? (knownFailure(t, failure) ?? t.failures.local) : null
}

export function useRunFailure(project: Project): string | null {
  const t = useProjectStrings(project)
  const failureText = useFailureText()
  const localFailure = useLocalFailure(project)
  const { hub, status, endReason, errorCode, error } = project
  if (localFailure) return localFailure
  if (status !== 'failed' && status !== 'done') return null
  // Whoever stops a search goes on with what was there before.
  if (hub === 'get' && endReason === 'stopped') return null
  if (endReason === 'stopped' || endReason === 'lost') return t.failures[endReason]
  if (endReason === 'error' || status === 'failed') return failureText(errorCode, error, t.statusFailed)
  return null
}
