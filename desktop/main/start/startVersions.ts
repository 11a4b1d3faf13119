import type { Effects } from '../effects/createEffects'
import { createEffectVersions } from '../effects/versions/effectVersions'
import type { Services } from './services'
import type { Media } from './startMedia'

/** The versions of effects that the server is sent, and those that still wait for it. */
export function startVersions(
  { shell, userDataDir, client, account, onMember }: Services,
  effects: Effects,
  { fontFamilies }: Pick<Media, 'fontFamilies'>,
) {
  const versions = createEffectVersions({
    userDataDir,
    app: shell.app.version,
    member: account.member,
    ...client,
    effects,
    fonts: { ...effects, ...fontFamilies },
  })
  onMember(() => void versions.sendEffectVersions())
  return versions
}
export type Versions = ReturnType<typeof startVersions>
