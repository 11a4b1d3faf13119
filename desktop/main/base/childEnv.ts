type Env = Record<string, string | undefined>

// What the system sets for itself: the bundler's place in a packaged copy, and a test account with its password.
const OWN = ['ESBUILD_BINARY_PATH', 'LUMAQUILL_MOCKUP_ACCOUNT']

/** The environment for programs that are not Lumaquill's own. */
export function childEnv(extra: Record<string, string> = {}, env: Env = process.env): Env {
  const kept = Object.entries(env).filter(([name]) => !OWN.includes(name))
  return { ...Object.fromEntries(kept), ...extra }
}
