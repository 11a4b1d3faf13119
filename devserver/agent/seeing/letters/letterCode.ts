// Code for the measure tool, which runs it in a page on the member's computer.

import { join } from 'node:path'
import { createEffectBuild } from '../../../../shared/node/effectBuild'
import { packageDir } from '../../../../shared/node/platform'
import type { LetterAsk } from './letterAsk'

// Both here and in a bundle, the packages lie in the folder of the repository.
const appDir = join(packageDir('react'), '..', '..')

let script: Promise<string> | undefined

/** It fits letters to the frames that it is given. */
export async function letterCode(ask: LetterAsk): Promise<string> {
  script ??= createEffectBuild(appDir).bundlePage({
    dir: join(appDir, 'devserver/agent/seeing/letters'),
    contents: "import { fitLetters } from './fitLetters'; Object.assign(globalThis, { fitLetters })",
  })
  return `${await script}\nreturn fitLetters(frames, ${JSON.stringify(ask)})`
}
