import { report } from '../../base/report'
import type { CallServer } from '../../base/serverCall'

const QUIET_MS = 1500

/** Keeps the server told which effects the member has. A list that it has taken is not sent again. */
export function createEffectListSending({
  callServer,
  member,
  quietMs = QUIET_MS,
}: {
  callServer: CallServer
  member: () => string | null
  quietMs?: number
}) {
  let accepted = ''
  let timer: NodeJS.Timeout | undefined
  let line: Promise<void> = Promise.resolve()

  async function send(who: string, effects: object[], text: string) {
    if (member() !== who) return // the next member's page lists the effects anew
    const { status } = await callServer('PUT', '/api/me/effects', { effects })
    if (status === 200) accepted = text
  }

  return {
    sendList(effects: object[]) {
      const who = member()
      if (!who) return
      const text = `${who} ${JSON.stringify(effects)}`
      clearTimeout(timer) // what waits there is not true any more
      if (text === accepted) return
      timer = setTimeout(() => {
        // Sent again with the next listing.
        const tell = (error: unknown) => report('Sending the list of effects', error)
        line = line.then(() => send(who, effects, text)).catch(tell)
      }, quietMs)
    },
    close: () => clearTimeout(timer),
  }
}
