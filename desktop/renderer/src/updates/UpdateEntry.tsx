// What there is to say about newer versions, in one place: a developer's own copy speaks first, then the releases,
// then the server that wants a newer one.
import { CloudUpload, Download, LoaderCircle, type LucideIcon, RefreshCw, TriangleAlert } from 'lucide-react'
import { shortVersion } from '../../../../shared/versions'
import type { OnlineUpdateStatus } from '../../../bridge/updates'
import { setState, useStore } from '../state/appState'
import { bridge } from '../state/bridge'
import { useStrings } from '../words/useStrings'
import { Entry } from './Entry'
import { type SourceFace, sourceFace } from './sourceFace'
import { useSourceStatus } from './useSourceStatus'
import { useUpdateStatus } from './useUpdateStatus'

/**
 * Typed by every kind of face, so a new kind does not compile until it has an icon.
 */
const SOURCE_ICONS: Record<SourceFace['kind'], LucideIcon> = {
  busy: LoaderCircle,
  failed: TriangleAlert,
  deploy: CloudUpload,
  rebuild: RefreshCw,
}

/**
 * Both statuses are followed on each render, before the choice, since hooks may not depend on it.
 * A release that arrives while the source speaks is therefore shown as soon as the source falls
 * silent.
 */
export function UpdateEntry() {
  const { update: t } = useStrings()
  const { source, run } = useSourceStatus()
  const status = useUpdateStatus()
  const face = sourceFace(source, t)
  if (face) {
    // Entry has no kind, so it is taken out here; the remaining fields go in as its props by name.
    const { kind, ...words } = face
    return <Entry {...words} icon={SOURCE_ICONS[kind]} isBusy={kind === 'busy'} onPress={run} />
  }
  return status.kind === 'idle' ? <RequiredEntry /> : <OnlineEntry status={status} />
}

/**
 * Without idle, each kind left has a version to show, and the icons and words below need no case
 * for it.
 */
type News = Exclude<OnlineUpdateStatus, { kind: 'idle' }>

const ICONS: Record<News['kind'], LucideIcon> = {
  downloading: LoaderCircle,
  ready: RefreshCw,
  manual: Download,
  failed: TriangleAlert,
}

/**
 * Only a ready update is installed; manual and failed ones lead to the download. While
 * downloading, Entry ignores presses. A percent of 0 is shown as "0%", and null shows no number.
 */
function OnlineEntry({ status }: { status: News }) {
  const { update } = useStrings()
  const { kind } = status
  const version = shortVersion(status.version)
  const t = update[kind]
  return (
    <Entry
      icon={ICONS[kind]}
      isBusy={kind === 'downloading'}
      title={t.title(version)}
      progress={kind === 'downloading' && status.percent !== null ? `${status.percent}%` : undefined}
      hint={t.hint(version)}
      tip={t.tip(version)}
      detail={kind === 'failed' ? status.message : undefined}
      onPress={() => void (kind === 'ready' ? bridge().installUpdate() : bridge().openUpdateDownload())}
    />
  )
}

/**
 * A press installs nothing: it sets updateOpen, which opens the dialog that explains the demand.
 */
function RequiredEntry() {
  const t = useStrings().update.required
  const required = useStore(state => state.update)
  const isSignedIn = useStore(state => state.member !== null)
  // Its dialog belongs to the window of a signed-in member.
  if (!required || !isSignedIn) return null
  return (
    <Entry
      icon={Download}
      title={t.entry}
      hint={t.hint(shortVersion(required))}
      onPress={() => setState({ updateOpen: true })}
    />
  )
}
