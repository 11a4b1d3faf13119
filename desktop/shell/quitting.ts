import { setTimeout as wait } from 'node:timers/promises'

const STEP_MS = 10_000

/** The order in which the application ends, whoever asked for it: the member, a signal or the last window. */
export function createQuitting(steps: {
  closeWindows: () => Promise<void>
  callsSettled: () => Promise<void>
  release: () => Promise<void>
  startAgain: () => void
}) {
  const hooks = new Set<() => void | Promise<void>>()
  let ending: Promise<void> | null = null
  let isRestart = false

  async function end() {
    // Pages save when they are closed, so their windows go while the core still answers.
    for (const step of [steps.closeWindows, steps.callsSettled, ...hooks, steps.release]) await attempt(step)
    if (isRestart) await attempt(steps.startAgain)
    process.exit()
  }

  const quit = () => (ending ??= end())

  let signalledAt = 0
  function onSignal() {
    // Asked a second time: at once. The same Ctrl-C may reach us twice, from the terminal and from a parent.
    if (signalledAt && Date.now() - signalledAt > 1000) process.exit(130)
    signalledAt ||= Date.now()
    void quit()
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, onSignal)

  return {
    quit,
    restart() {
      isRestart = true
      return quit()
    },
    isEnding: () => ending !== null,
    onQuit(hook: () => void | Promise<void>) {
      hooks.add(hook)
      return () => void hooks.delete(hook)
    },
  }
}

async function attempt(step: () => unknown) {
  try {
    await Promise.race([step(), wait(STEP_MS)])
  } catch (error) {
    console.error('While ending:', error)
  }
}
