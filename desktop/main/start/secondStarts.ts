import { linkIn } from '../account/webSignIn'
import { report } from '../base/report'
import type { Services } from './services'

/** A second start only brings this copy forward and hands over its link; the Mac hands links over by itself. */
export function answerSecondStarts({ shell, kind, webSignIn }: Services) {
  const comeForward = () => shell.windows.all()[0]?.comeForward()

  async function openLink(link: string) {
    comeForward()
    const answer = await webSignIn.link(link)
    if (answer) shell.bridge.push('webSignedIn', answer)
  }
  const open = (link: string) => openLink(link).catch(error => report('Signing in by a link', error))

  shell.lifeCycle.onSecondStart(args => {
    const link = linkIn(args, kind)
    if (link) open(link)
    else comeForward()
  })
  shell.lifeCycle.onOpenLink(open)
}
