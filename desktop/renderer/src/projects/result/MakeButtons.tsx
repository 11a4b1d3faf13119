// The buttons that have effects made by hand: of one style, or of all that are still to make.
import { LoaderCircle, Sparkles } from 'lucide-react'
import { useState } from 'react'
import type { Project } from '../../../../../shared/server/projects'
import { Button } from '../../components/ui/button'
import { bridge } from '../../state/bridge'
import { knownFailure } from '../../tasks/errorWords'
import { isActive } from '../../tasks/exports'
import { useStrings } from '../../words/useStrings'
import { makeEffect } from '../list/makeEffects'
import type { ResultModel } from './resultModel'
import type { Makes } from './useMakes'

export type MakeTodo = {
  styleId: string
  title: string
  /** An earlier make that can be taken up again. */
  task: string | null
  /** Why that one failed. */
  error?: string | null
}

/**
 * Passes a null task, so it starts a new make and does not take up an earlier one.
 */
export const MakeEffect = (props: { project: Project; styleId: string; title: string }) => {
  const { project, styleId, title } = props
  const { fx } = useStrings()
  return (
    <MakeButton
      uiId="make-effect"
      buttonId="make-start"
      label={fx.make}
      ask={() => asked(project, { styleId, title, task: null })}
      quiet
    />
  )
}

export function MakeAll({ project, items }: { project: Project; items: MakeTodo[] }) {
  const t = useStrings()
  if (items.length === 0) return null
  // One reason stands for all: the first error that knownFailure has words for. If it knows none,
  // no paragraph is shown.
  const reason = items.map(({ error }) => knownFailure(t, error ?? '')).find(words => words !== null)
  async function ask() {
    let allAsked = true
    // One request at a time, and a refusal does not end the loop: if the second of three is
    // refused, the third is still asked, and the button reports a failure.
    for (const item of items) if (!(await asked(project, item))) allAsked = false
    return allAsked
  }
  return (
    <>
      {reason && (
        <p data-ui-id="make-all-failure" role="status" className="text-failure">
          {reason}
        </p>
      )}
      <MakeButton uiId="make-all" buttonId="make-all-start" label={t.fx.makeAll(items.length)} ask={ask} />
    </>
  )
}

/** Whether the core took it. */
async function asked({ id }: Project, { styleId, title, task }: MakeTodo): Promise<boolean> {
  // A throw from the bridge must end as false. Otherwise MakeAll would stop midway and MakeButton
  // would stay disabled.
  try {
    // The core may have let go of the earlier make meanwhile.
    if (task && (await bridge().exportRetry(task)) !== false) return true
    // Reached without an earlier task, or when the retry answered false.
    return (await makeEffect(id, styleId, title)).ok
  } catch {
    return false
  }
}

function MakeButton(props: {
  uiId: string
  buttonId: string
  label: string
  ask: () => Promise<boolean>
  /** It stands beside a button that does more. */
  quiet?: boolean
}) {
  const { uiId, buttonId, label, ask, quiet = false } = props
  const { seg } = useStrings()
  const [sending, setSending] = useState(false)
  const [failed, setFailed] = useState(false)
  // Clears the old failure before asking, so it does not linger beside the spinner. The button is
  // enabled again only after ask settles, so ask has to resolve and not reject.
  async function start() {
    setFailed(false)
    setSending(true)
    setFailed(!(await ask()))
    setSending(false)
  }
  return (
    <div data-ui-id={uiId} className="flex flex-col gap-2">
      <Button
        variant={quiet ? 'outline' : 'brand'}
        size={quiet ? 'default' : 'lg'}
        data-ui-id={buttonId}
        disabled={sending}
        onClick={start}
      >
        {sending ? <LoaderCircle className="animate-spin" /> : <Sparkles />}
        {label}
      </Button>
      {failed && (
        <p role="status" className="text-failure">
          {seg.oneFailed}
        </p>
      )}
    </div>
  )
}

type Making = { model: ResultModel; makes: Makes; isReading: (link: string | undefined) => boolean }

/** The styles that nothing makes or has made. */
export const todoOf = ({ model, makes, isReading }: Making): MakeTodo[] =>
  model.styles.flatMap(view => {
    const { style, linked } = view
    const { task, inChat } = makes.of(view)
    if (
      linked ||
      isReading(style.effect) ||
      inChat ||
      (task && isActive(task)) ||
      makes.tasks.get(style.id)?.state === 'done'
    )
      return []
    // A task that gets this far is neither active nor done; its id lets the next attempt retry it,
    // and its error feeds the reason above the button.
    return [{ styleId: style.id, title: style.title, task: task?.id ?? null, error: task?.error ?? null }]
  })
