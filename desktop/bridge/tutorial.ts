// The tutorial's own project.

import type { NamesLanguage } from './account'
import { call } from './call'

export const tutorialCalls = {
  howtoOpen: call<(lang: NamesLanguage) => string>(),
  /** What the member has put into My Effects goes too, unless it is to be kept. */
  howtoReset: call<(how?: { keepSaved: boolean }) => boolean>(),
  howtoMove: call<(kind: string, on: boolean, lang: NamesLanguage) => boolean>(),
}
