// The tutorial's own project.

import type { NamesLanguage } from './account'
import { call } from './call'

export const tutorialCalls = {
  howtoOpen: call<(lang: NamesLanguage) => string>(),
  howtoReset: call<() => boolean>(),
  howtoMove: call<(kind: string, on: boolean, lang: NamesLanguage) => boolean>(),
}
