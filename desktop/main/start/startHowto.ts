import { join } from 'node:path'
import { isHowtoMove } from '../../../shared/howto'
import { isRecord } from '../../../shared/narrow'
import { unpacked } from '../../../shared/node/platform'
import type { Handlers } from '../../bridge/contract'
import { zhOrEn } from '../base/pageArguments'
import type { Effects } from '../effects/createEffects'
import { createHowto } from '../howto/howto'
import type { Services } from './services'
import type { Projects } from './startProjects'

/** The project that a new member learns on. */
export function startHowto(
  { shell, userDataDir, setAnswerHere }: Services,
  projects: Projects,
  effects: Effects,
) {
  const sampleDir = unpacked(join(shell.app.dir, 'howto', 'Pic'))
  const howto = createHowto({ sampleDir, userDataDir, projects, effects })
  projects.setOwnRow(howto.howtoRow)
  setAnswerHere(howto.answerHowto)
  shell.lifeCycle.onQuit(howto.close)
  return {
    handlers: {
      howtoOpen: (_page, lang) => howto.openHowto(zhOrEn(lang)),
      howtoReset: (_page, how) => howto.resetHowto({ keepSaved: isRecord(how) && how.keepSaved === true }),
      howtoMove: async (_page, kind, on, lang) =>
        isHowtoMove(kind) && howto.moveHowto(kind, on === true, zhOrEn(lang)),
    } satisfies Partial<Handlers>,
  }
}
