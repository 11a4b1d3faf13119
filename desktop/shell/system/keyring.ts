import type { BusValue } from './busMessage'
import { BUS, connectBus } from './messageBus'

// The desktop keeps secrets for its programs, locked with the member's own password.

const SECRETS = 'org.freedesktop.Secret'
const NOTHING = '/' // as the path of an object
/** The member may first have to type their password, but a desktop that hangs must not hold up the start for ever. */
const PATIENCE_MS = 60_000

/**
 * The secret that the keyring has for this folder, or one that it takes now: the given one before any that it had.
 * Fails where there is no keyring, or the member keeps it locked.
 */
export async function secretInKeyring(
  folder: string,
  given: Buffer | null,
  make: () => Buffer,
): Promise<Buffer> {
  const bus = await connectBus(process.env.DBUS_SESSION_BUS_ADDRESS ?? '')
  const late = setTimeout(bus.close, PATIENCE_MS)
  const ask = (path: string, member: string, type: string, ...body: BusValue[]) =>
    bus.call({ service: 'org.freedesktop.secrets', path }, `${SECRETS}.${member}`, type, ...body)
  const askService = (member: string, type: string, ...body: BusValue[]) =>
    ask('/org/freedesktop/secrets', `Service.${member}`, type, ...body)

  async function allow(prompt: BusValue | undefined) {
    if (prompt === NOTHING) return
    await bus.call(BUS, 'org.freedesktop.DBus.AddMatch', 's', "type='signal',member='Completed'")
    const completed = bus.signal(String(prompt), 'Completed')
    const [[isDismissed]] = await Promise.all([completed, ask(String(prompt), 'Prompt.Prompt', 's', '')])
    if (isDismissed) throw new Error('The keyring stays locked')
  }
  const unlock = async (path: string) => allow((await askService('Unlock', 'ao', [path]))[1])

  try {
    const [, session] = await askService('OpenSession', 'sv', 'plain', { type: 's', value: '' })
    const attributes = Object.entries({ application: 'Lumaquill', folder })
    const [item] = (await askService('SearchItems', 'a{ss}', attributes)).flat()
    if (item && !given) {
      await unlock(String(item))
      const [secret] = await ask(String(item), 'Item.GetSecret', 'o', session!)
      return (secret as Buffer[])[2]!
    }

    const [keyring] = await askService('ReadAlias', 's', 'default')
    if (keyring === NOTHING) throw new Error('The member has no keyring')
    await unlock(String(keyring))
    const secret = given ?? make()
    const properties = [
      [`${SECRETS}.Item.Label`, { type: 's', value: 'Lumaquill' }],
      [`${SECRETS}.Item.Attributes`, { type: 'a{ss}', value: attributes }],
    ]
    const kept = [session!, Buffer.alloc(0), secret, 'application/octet-stream']
    const [, prompt] = await ask(
      String(keyring),
      'Collection.CreateItem',
      'a{sv}(oayays)b',
      properties,
      kept,
      true,
    )
    await allow(prompt)
    return secret
  } finally {
    clearTimeout(late)
    bus.close()
  }
}
