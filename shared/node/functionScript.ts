import { basename, dirname, join } from 'node:path'
import { createEffectBuild } from './effectBuild'
import { unpacked } from './platform'

const scripts = new Map<string, Promise<string>>()

/**
 * A script after which a page has the function that a module is named after. `module` is its place in the application's
 * folder, without an ending. It is bundled once for as long as this process runs.
 */
export function functionScript(appDir: string, module: string): Promise<string> {
  const path = join(appDir, module)
  const known = scripts.get(path)
  if (known) return known
  const name = basename(path)
  const contents = `import { ${name} } from './${name}'; Object.assign(globalThis, { ${name} })`
  const script = createEffectBuild(appDir).bundlePage({ dir: unpacked(dirname(path)), contents })
  scripts.set(path, script)
  // What failed may work the next time.
  script.catch(() => scripts.delete(path))
  return script
}
