import type { Prefs } from '../../../bridge/account'
import { setState } from '../state/appState'
import { bridge } from '../state/bridge'

/** Takes effect at once; the core stores it in its own time. */
export function choosePrefs(patch: Partial<Prefs>) {
  setState(patch)
  void bridge().setPrefs(patch)
}
