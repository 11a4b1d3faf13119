/*
 * Gives fixed answers in place of the online updater and the one that follows the source, and does
 * no work. A preview word selects what is shown, and that stays the same for as long as the object
 * lives, whichever methods are called.
 */
import type { OnlineUpdateStatus, SelfBuildState } from '../../bridge/updates'
import type { Updater } from './onlineUpdater'
import { NOTHING_WAITS, type SelfBuild } from './selfBuild'

const version = '9.9.9'
const PREVIEWS = new Map<string | undefined, OnlineUpdateStatus>([
  ['downloading', { kind: 'downloading', version, percent: 42 }],
  ['ready', { kind: 'ready', version }],
  ['manual', { kind: 'manual', version }],
  ['failed', { kind: 'failed', version, message: 'preview' }],
])

/** A development copy does not update. It can show each state, so that words and screens can be tried. */
export function previewedUpdates(preview: string | undefined): Updater {
  // A missing or unknown word gives `idle`.
  const status = PREVIEWS.get(preview) ?? { kind: 'idle' }
  return {
    status: () => status,
    checkNow: async () => ({
      kind: 'failed',
      message: 'This is a development build; it does not update.',
    }),
    install: async () => {},
  }
}

export function previewedSource(preview = ''): SelfBuild {
  // `rebuilding` shows a waiting change with its step running; `both` shows two waiting changes
  // and nothing running.
  const running = preview === 'rebuilding' ? 'rebuild' : preview === 'deploying' ? 'deploy' : null
  const waits = (what: string) => [`Preview: a change waiting for a ${what}`]
  const hasApp = ['rebuild', 'rebuilding', 'both'].includes(preview)
  const hasServer = ['deploy', 'deploying', 'both'].includes(preview)
  // Spreading `false` adds nothing, so parts that were not asked for stay as in `NOTHING_WAITS`.
  const state: SelfBuildState = {
    ...NOTHING_WAITS,
    ...(hasApp && { notice: 'rebuild', changes: waits('rebuild') }),
    ...(hasServer && { server: { changes: waits('deploy'), unknown: false } }),
    running: running !== null,
    step: running,
  }
  return { status: () => state, check: async () => state, run: async () => {} }
}
