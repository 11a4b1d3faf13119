// How the making of one style goes, with what the member can do about it.
import { MessageSquare, RotateCw } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../../../../kits/cn'
import type { Project } from '../../../../../shared/server/projects'
import { Button } from '../../components/ui/button'
import { setState } from '../../state/appState'
import { bridge } from '../../state/bridge'
import { knownFailure } from '../../tasks/errorWords'
import { isActive } from '../../tasks/exports'
import { useStrings } from '../../words/useStrings'
import { MakeEffect } from './MakeButtons'
import type { StyleView } from './resultModel'
import type { MakeState } from './useMakes'

/**
 * The cases are tried from top to bottom and the first that fits decides: an active task, a making
 * in the chat, a task that has ended, a linked style, and last the offer to make the effect. A
 * null `make` skips the first three, so an unlinked style still gets its offer.
 */
export function MakeRow(props: { project: Project; view: StyleView; make: MakeState | null }) {
  const { project, view, make } = props
  const t = useStrings()
  const task = make?.task
  if (task && isActive(task)) return null
  // Stands before the check for an ended task, so a style with both an ended task and `inChat`
  // shows the way to the chat and no button to retry.
  if (make?.inChat) {
    return (
      <Bar words={t.fx.makingInChat}>
        <Button
          variant="outline"
          size="sm"
          data-ui-id="making-chat"
          onClick={() => setState({ chatOpen: true })}
        >
          <MessageSquare />
          {t.tasks.openChat}
        </Button>
      </Bar>
    )
  }
  // Only tasks that are no longer active get here. 'stopped' gets the muted words and the label
  // for going on, while another state gets the failure colour and the label for a retry; both
  // buttons call `exportRetry` with the same task id.
  if (task) {
    const stopped = task.state === 'stopped'
    // A stopped task is not looked up, as it has no failure to explain. Where no known reason is
    // found, the general sentence is used.
    const reason = stopped ? null : knownFailure(t, task.error ?? '')
    const failed = reason ? t.exports.failed(reason) : t.seg.oneFailed
    return (
      <Bar uiId="making-bar" words={stopped ? t.seg.oneStopped : failed} failed={!stopped}>
        <Button
          variant="outline"
          size="sm"
          data-ui-id="making-go-on"
          onClick={() => void bridge().exportRetry(task.id)}
        >
          <RotateCw />
          {stopped ? t.exports.goOn : t.exports.retry}
        </Button>
      </Bar>
    )
  }
  if (view.linked) return null
  return <MakeEffect project={project} styleId={view.style.id} title={view.style.title} />
}

const Bar = (props: { uiId?: string; words: string; failed?: boolean; children: ReactNode }) => (
  <div
    data-ui-id={props.uiId}
    className="flex flex-wrap items-center justify-between gap-2 rounded-lg border bg-card px-3 py-2"
  >
    <p
      role="status"
      className={cn('min-w-0 flex-1', props.failed ? 'text-failure' : 'text-muted-foreground')}
    >
      {props.words}
    </p>
    {props.children}
  </div>
)
