// The server does AI work only for newer versions: says so, and leads to one.
import { LoaderCircle } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { shortVersion } from '../../../../shared/versions'
import { Bar } from '../components/progress'
import { Button } from '../components/ui/button'
import { Dialog, DialogContent, DialogTitle } from '../components/ui/dialog'
import { setState, useStore } from '../state/appState'
import { bridge } from '../state/bridge'
import { useStrings } from '../words/useStrings'
import { useUpdateStatus } from './useUpdateStatus'

export function UpdateRequired() {
  // Null as long as no newer version is demanded; then nothing is drawn, even if updateOpen is
  // set.
  const least = useStore(state => state.update)
  const isOpen = useStore(state => state.updateOpen)
  const version = useStore(state => state.version)
  const t = useStrings().update.required
  const status = useUpdateStatus()
  const [isLooking, setLooking] = useState(false)
  const go = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (!isOpen) return
    // A check can outlast the opening that began it. If the dialog is closed and opened again, the
    // answer to the first check must not end the wait for the second.
    let isCurrent = true
    setLooking(true)
    void bridge()
      .checkUpdate()
      .catch(() => {}) // the button leads to the newest version either way
      .then(() => isCurrent && setLooking(false))
    return () => {
      isCurrent = false
      setLooking(false)
    }
  }, [isOpen])
  // Stands below the hooks, which have to run in the same order on every render.
  if (least === null) return null

  const { kind } = status
  // Null also when a download cannot tell how far it is. The bar then stands at 5 of 100, so that
  // it is not empty, while its label gets 0.
  const percent = kind === 'downloading' ? status.percent : null
  // Looking counts only while the status is idle: once there is a ready, manual or failed update,
  // its label shows at once, even if the check still runs.
  const isWaiting = kind === 'downloading' || (isLooking && kind === 'idle')
  // The last case covers manual, failed, and idle after a check that found nothing.
  const label =
    kind === 'ready'
      ? t.restart
      : kind === 'downloading'
        ? t.downloading(percent)
        : isWaiting
          ? t.looking
          : t.download
  // Anything but a ready update goes to the download, so a failed check still leaves a way
  // forward.
  const press = () => void (kind === 'ready' ? bridge().installUpdate() : bridge().openUpdateDownload())
  return (
    <Dialog open={isOpen} onOpenChange={updateOpen => setState({ updateOpen })}>
      <DialogContent
        data-ui-id="update-required"
        onOpenAutoFocus={event => {
          // Otherwise the dialog would choose its own first element. The focus goes to the main
          // button, which can take it even while waiting because it is marked with aria-disabled,
          // not disabled.
          event.preventDefault()
          go.current?.focus()
        }}
      >
        <DialogTitle className="pr-8">{t.title}</DialogTitle>
        <p className="text-muted-foreground">{t.body(version, shortVersion(least))}</p>
        {kind === 'downloading' && <Bar p={(percent ?? 5) / 100} label={t.downloading(percent ?? 0)} />}
        <div className="flex justify-end gap-2">
          <Button
            variant="ghost"
            data-ui-id="update-required-later"
            onClick={() => setState({ updateOpen: false })}
          >
            {t.later}
          </Button>
          <Button
            ref={go}
            variant="brand"
            data-ui-id="update-required-go"
            aria-disabled={isWaiting}
            onClick={press}
          >
            {isWaiting && <LoaderCircle className="animate-spin" />}
            {label}
          </Button>
        </div>
        {kind === 'ready' && <p className="text-right text-muted-foreground text-xs">{t.restartNote}</p>}
      </DialogContent>
    </Dialog>
  )
}
