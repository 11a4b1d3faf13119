/*
 * Checks that ending a program's group reaches what it started, both on request and when the
 * owning process ends. Each test has a shell start a background sleep, then waits for the piped
 * output to close, which a surviving sleep would hold open.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { endWithUs, OWN_GROUP } from './endGroup'

// The output closes only when nobody holds it any more: neither the program nor what it started.
test.each([
  { head: 'a running program', script: 'sleep 1000 & echo begun; wait', signal: 'SIGKILL' },
  { head: 'a program that is gone', script: 'sleep 1000 & echo begun', signal: null },
])('$head takes along what it started', async ({ script, signal }) => {
  const child = spawn('sh', ['-c', script], { stdio: ['ignore', 'pipe', 'inherit'], ...OWN_GROUP })
  const end = endWithUs(child)
  const exited = once(child, 'exit')
  await once(child.stdout!, 'data')
  // The shell must be gone before end() runs, or the kill could hit it and close would report
  // SIGKILL instead of null.
  if (!signal) await exited
  const closed = once(child, 'close')
  end()
  expect((await closed)[1]).toBe(signal)
})

// SIGTERM reaches the handler, and its process.exit(3) still runs the exit listeners; SIGKILL runs
// none, so the watching shell has to end the sleep.
test.each([
  { signal: 'SIGTERM', ended: [3, null] },
  { signal: 'SIGKILL', ended: [null, 'SIGKILL'] },
] as const)('a group ends with our own process, by $signal too', async ({ signal, ended }) => {
  const script = `
    import { spawn } from 'node:child_process'
    import { endWithUs, OWN_GROUP } from ${JSON.stringify(new URL('./endGroup.ts', import.meta.url).href)}
    process.on('SIGTERM', () => process.exit(3))
    const child = spawn('sh', ['-c', 'sleep 1000 & wait'], { stdio: 'inherit', ...OWN_GROUP })
    endWithUs(child)
    console.log('begun')
    setInterval(() => {}, 1000)`
  const args = ['--import', 'tsx', '--input-type=module', '-e', script]
  const core = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] })
  await once(core.stdout, 'data')
  const closed = once(core, 'close')
  core.kill(signal)
  expect(await closed).toEqual(ended)
})
