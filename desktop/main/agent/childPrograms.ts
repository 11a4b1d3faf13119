import { win32 } from 'node:path'

type Env = Record<string, string | undefined>

// What the system sets for itself: the bundler's place in a packaged copy, and a test account with its password.
const OWN = ['ESBUILD_BINARY_PATH', 'LUMAQUILL_MOCKUP_ACCOUNT']

/** The environment for programs that are not Lumaquill's own. */
export function childEnv(extra: Record<string, string> = {}, env: Env = process.env): Env {
  const kept = Object.entries(env).filter(([name]) => !OWN.includes(name))
  return { ...Object.fromEntries(kept), ...extra }
}

/** Windows PowerShell 5.1 and taskkill, where every Windows has them. */
export function windowsPrograms(env: Env = process.env) {
  const system32 = win32.join(env.SystemRoot || env.SYSTEMROOT || env.windir || 'C:\\Windows', 'System32')
  return {
    powershell: win32.join(system32, 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    taskkill: win32.join(system32, 'taskkill.exe'),
  }
}
