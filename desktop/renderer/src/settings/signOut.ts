import { unsentBoxes } from '../chat/boxes'
import { confirmAsk } from '../components/ui/confirm'
import { bridge } from '../state/bridge'
import { langNow } from '../state/lang'
import { forgetMember } from '../state/member'
import { getProjects } from '../state/projects'
import { exportsNow, isActive } from '../tasks/exports'
import { stringsFor } from '../words/useStrings'

const needsServer = new Set(['effect-make', 'effect-upload'])

/** Signs out, after a question when unsent words or work under way would be lost. */
export async function signOut() {
  const t = stringsFor(langNow())
  const drafts = unsentBoxes()
  const working =
    exportsNow().filter(task => isActive(task) && needsServer.has(task.kind)).length +
    Object.values(getProjects().local).filter(({ step }) => step).length
  if (drafts + working > 0) {
    const sure = await confirmAsk({
      title: t.signOutAsk,
      body: t.signOutLoses(drafts, working),
      ok: t.signOut,
      uiId: 'sign-out-confirm',
    })
    if (!sure) return
  }
  // The core forgets the sign-in at once and tells the server in its own time.
  void bridge().signOut()
  forgetMember(null)
}
