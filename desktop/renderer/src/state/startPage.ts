// What has to be known before anything can be shown: the preferences and the member.
import { getState, setState } from './appState'
import { bridge } from './bridge'
import { askMe, keptMember, watchServer } from './member'

/** A network that swallows calls must not keep the window empty: the answer may still come later. */
const LONGEST_EMPTY_MS = 3000

async function settle() {
  const kept = keptMember()
  const signedIn = bridge().isSignedIn()
  const asked = kept
    ? null
    : Promise.race([askMe(), new Promise(resolve => setTimeout(resolve, LONGEST_EMPTY_MS))])
  setState(await bridge().prefs())
  if (await signedIn) await asked // else the server has nobody to name
  setState(({ member }) => ({ ready: true, member: member ?? kept }))
}

const askMeWhenSignedIn = () => {
  if (getState().member) void askMe()
}

/** Asks the core and listens to it. Answers the way to stop listening. */
export function startPage(): () => void {
  const stops = [
    watchServer(),
    bridge().onUpdateRequired(() => {
      setState({ updateOpen: true })
      askMeWhenSignedIn()
    }),
    bridge().onLocalAiChanged(askMeWhenSignedIn),
  ]
  void settle()
  return () => {
    for (const stop of stops) stop()
  }
}
