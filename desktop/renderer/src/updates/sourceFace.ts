/*
 * Picks one face out of the build state by checks in a fixed order, where the first match returns:
 * running hides a failure, and a failure hides what waits. The later checks lean on the earlier
 * ones: below the running branch, a missing `server` means that an app notice is waiting.
 */
import type { SelfBuildState } from '../../../bridge/updates'
import type { Strings } from '../words/tables'

const MAX_LISTED = 8

export type Changes = { label: string; lines: string[] }
export type SourceFace = {
  kind: 'busy' | 'failed' | 'deploy' | 'rebuild'
  title: string
  hint: string
  tip?: string
  changes?: Changes[]
  detail?: string
}

/** How the update entry speaks of a developer's own copy; null when nothing waits and nothing runs. */
export function sourceFace(source: SelfBuildState, t: Strings['update']): SourceFace | null {
  const { server, changes, error, running } = source
  const isAppWaiting = source.notice !== null
  if (!running && !isAppWaiting && !server) return null

  if (running) {
    const step = source.step ?? (server ? 'deploy' : 'rebuild')
    // With an app notice waiting, the deploy step speaks of both jobs.
    if (step === 'deploy' && isAppWaiting)
      return { kind: 'busy', title: t.both.runningTitle, hint: t.both.runningHint }
    return { kind: 'busy', title: t[step].running, hint: t[step].runningHint }
  }
  // A failed merge does not take over: what waits still shows, with the error's text as `detail`.
  if (error && error.step !== 'merge') {
    const words = error.step === 'deploy' ? t.deploy : t.rebuild
    return {
      kind: 'failed',
      title: words.failed,
      hint: words.failedHint,
      tip: words.tip,
      detail: error.text,
    }
  }
  const about = {
    changes: [
      { label: t.serverChanges, lines: listed(server?.changes ?? [], t) },
      { label: t.appChanges, lines: isAppWaiting ? listed(changes, t) : [] },
    ].filter(({ lines }) => lines.length > 0),
    detail: error?.text,
  }
  if (!server) {
    const { title, hint, tip } = t.rebuild
    return { kind: 'rebuild', title, hint: hint(changes.length, changes[0] ?? ''), tip, ...about }
  }
  // Null stands for an unknown number, which differs from 0 and picks `unknownHint` below.
  const deployed = server.unknown ? null : server.changes.length
  if (isAppWaiting) {
    const { title, hint, tip } = t.both
    return { kind: 'deploy', title, hint: hint(deployed, changes.length), tip, ...about }
  }
  const { title, hint, tip, unknownHint, unknownTip } = t.deploy
  return deployed === null
    ? { kind: 'deploy', title, hint: unknownHint, tip: unknownTip, ...about }
    : { kind: 'deploy', title, hint: hint(deployed, server.changes[0] ?? ''), tip, ...about }
}

/**
 * Eight lines pass as they are; 11 become the first 8 and `moreChanges(3)`.
 */
const listed = (lines: string[], t: Strings['update']) =>
  lines.length > MAX_LISTED
    ? [...lines.slice(0, MAX_LISTED), t.moreChanges(lines.length - MAX_LISTED)]
    : lines
