// The small button that tells of a newer version.
import { Download, LoaderCircle, type LucideIcon, RefreshCw, TriangleAlert } from 'lucide-react'
import { cn } from '../../../../kits/cn'
import type { OnlineUpdateStatus } from '../../../bridge/updates'
import { Tooltip, TooltipContent, TooltipProvider, TooltipTrigger } from '../components/ui/tooltip'
import { setState, useStore } from '../state/appState'
import { bridge } from '../state/bridge'
import { useStrings } from '../words/useStrings'
import { shortVersion, useUpdateStatus } from './useUpdateStatus'

const ICONS: Record<Exclude<OnlineUpdateStatus['kind'], 'idle'>, LucideIcon> = {
  downloading: LoaderCircle,
  ready: RefreshCw,
  manual: Download,
  failed: TriangleAlert,
}

export function UpdateEntry() {
  const { update: t } = useStrings()
  const status = useUpdateStatus()
  const required = useStore(state => state.update)
  const isSignedIn = useStore(state => state.member !== null)
  if (status.kind !== 'idle') {
    const { kind } = status
    const version = shortVersion(status.version)
    const press = {
      downloading: () => {},
      ready: () => void bridge().installUpdate(),
      manual: () => void bridge().openUpdateDownload(status.version),
      failed: () => void bridge().openUpdateDownload(status.version),
    }
    return (
      <Entry
        icon={ICONS[kind]}
        isBusy={kind === 'downloading'}
        title={t[kind].title(version)}
        progress={kind === 'downloading' && status.percent !== null ? `${status.percent}%` : undefined}
        hint={t[kind].hint(version)}
        tip={t[kind].tip(version)}
        detail={kind === 'failed' ? status.message : undefined}
        onPress={press[kind]}
      />
    )
  }
  // Its dialog belongs to the window of a signed-in member.
  if (!required || !isSignedIn) return null
  return (
    <Entry
      icon={Download}
      title={t.required.entry}
      hint={t.required.hint(shortVersion(required))}
      onPress={() => setState({ updateOpen: true })}
    />
  )
}

function Entry(props: {
  icon: LucideIcon
  title: string
  hint: string
  tip?: string
  progress?: string
  detail?: string
  isBusy?: boolean
  onPress: () => void
}) {
  const { icon: Icon, title, hint, tip, progress, detail, isBusy = false, onPress } = props
  return (
    <TooltipProvider delayDuration={300}>
      <Tooltip>
        <TooltipTrigger asChild>
          <button
            type="button"
            data-ui-id="update-entry"
            aria-busy={isBusy}
            aria-disabled={isBusy}
            onClick={isBusy ? undefined : onPress}
            className={cn(
              'app-no-drag flex h-7 max-w-56 shrink-0 items-center gap-1.5 rounded-md bg-amber-500/15 px-2 text-amber-800 text-xs',
              'outline-none transition-colors hover:bg-amber-500/25 focus-visible:ring-[3px] focus-visible:ring-ring/50 dark:text-amber-200',
            )}
          >
            <Icon className={cn('size-3.5 shrink-0', isBusy && 'animate-spin')} />
            <span className="truncate font-medium">{title}</span>
            {progress && <span className="tabular-nums">{progress}</span>}
            <span className="sr-only">{hint}</span>
          </button>
        </TooltipTrigger>
        <TooltipContent
          align="end"
          sideOffset={6}
          className="max-h-[60vh] max-w-80 overflow-y-auto text-left"
        >
          <p className="font-semibold">{title}</p>
          <p>{hint}</p>
          {tip && <p className="mt-1 opacity-80">{tip}</p>}
          {detail && <p className="mt-1 select-text whitespace-pre-wrap opacity-60">{detail}</p>}
        </TooltipContent>
      </Tooltip>
    </TooltipProvider>
  )
}
