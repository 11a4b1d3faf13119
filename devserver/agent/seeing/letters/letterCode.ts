// Code for the measure tool, which runs it in a page on the member's computer.

import { join } from 'node:path'
import { functionScript } from '../../../../shared/node/functionScript'
import { packageDir } from '../../../../shared/node/platform'
import type { LetterAsk } from './letterAsk'

// Both here and in a bundle, the packages lie in the folder of the repository.
const appDir = join(packageDir('react'), '..', '..')

/** It fits letters to the frames that it is given. */
export async function letterCode(ask: LetterAsk): Promise<string> {
  const script = await functionScript(appDir, 'devserver/agent/seeing/letters/fitLetters')
  return `${script}\nreturn fitLetters(frames, ${JSON.stringify(ask)})`
}
