import type { Prefs } from '../../../bridge/contract'
import { bridge } from '../bridge'
import { setState } from '../store'

/** Takes effect at once; the core stores it in its own time. */
export function choosePrefs(patch: Partial<Pick<Prefs, 'lang' | 'theme'>>) {
  setState(patch)
  void bridge().setPrefs(patch)
}
