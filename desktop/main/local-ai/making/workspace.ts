// The developers' workspace, and the script in it that studies, draws and checks effects.

import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { commandShell, IS_WINDOWS } from '../../../../shared/node/platform'
import { startProgram } from '../startProgram'

const SCRIPT = 'apps/reelyard/engine/sceneforge.mjs'
/** Arguments reach the script as they are: the shell only gives it the surroundings of a terminal. */
const SHELL_LINE = `exec node ${SCRIPT} "$@"`
const MAX_SAID = 4000

export function findWorkspace(env: Record<string, string | undefined> = process.env, home = homedir()) {
  const dir = env.LUMAQUILL_SCENEFORGE_WORKSPACE || join(home, 'Tarnwick-DevWorkspace')
  return !IS_WINDOWS && existsSync(join(dir, SCRIPT)) ? dir : null
}

export type WorkspaceScript = ReturnType<typeof createWorkspaceScript>

export function createWorkspaceScript(workspace: string, env: Record<string, string | undefined>) {
  return (args: string[], signal?: AbortSignal) =>
    new Promise<{ ok: boolean; said: string }>(resolve => {
      let said = ''
      const hear = (text: string) => {
        said = (said + text).slice(-2 * MAX_SAID)
      }
      const { input } = startProgram(
        {
          command: commandShell(),
          args: ['-lc', SHELL_LINE, 'sceneforge', ...args],
          cwd: workspace,
          env,
          signal,
        },
        {
          line: line => hear(`${line}\n`),
          complaint: hear,
          end: ({ code, error }) =>
            resolve({ ok: code === 0, said: (error || said).trim().slice(-MAX_SAID) }),
        },
      )
      input.end()
    })
}
