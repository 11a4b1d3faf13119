// Yes-or-no questions about what cannot be undone. Any code of the page asks with `confirmAsk` and waits.
import { useEffect, useRef, useState } from 'react'
import { useStrings } from '../../words/useStrings'
import { Button } from './button'
import { Dialog, DialogContent, DialogTitle } from './dialog'

export type ConfirmAsk = {
  title: string
  body: string
  /** The words of the confirming button. */
  ok: string
  /** The dialog's `data-ai-location`. */
  location?: string
  uiId?: string
  okUiId?: string
  cancelUiId?: string
}
type Question = ConfirmAsk & { answer: (confirmed: boolean) => void }

let showQuestion: ((question: Question) => void) | null = null

/** True only when the member confirmed. The latest question wins; the one it replaces is answered false. */
export const confirmAsk = (ask: ConfirmAsk) =>
  new Promise<boolean>(answer => {
    if (showQuestion) showQuestion({ ...ask, answer })
    else answer(false)
  })

export function ConfirmHost() {
  const t = useStrings()
  const [question, setQuestion] = useState<Question | null>(null)
  const [open, setOpen] = useState(false)
  const cancel = useRef<HTMLButtonElement>(null)

  useEffect(() => {
    let latest: Question | null = null
    showQuestion = next => {
      latest?.answer(false)
      latest = next
      setQuestion(next)
      setOpen(true)
    }
    return () => {
      latest?.answer(false)
      showQuestion = null
    }
  }, [])

  // A question that replaces another must not find the focus on the confirming button either.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it runs for each question
  useEffect(() => cancel.current?.focus(), [question])

  if (!question) return null
  const uiId = question.uiId ?? 'confirm'
  const answer = (confirmed: boolean) => {
    question.answer(confirmed)
    setOpen(false)
  }
  return (
    <Dialog open={open} onOpenChange={() => answer(false)}>
      <DialogContent
        data-ui-id={uiId}
        data-ai-location={question.location}
        onOpenAutoFocus={event => {
          event.preventDefault()
          cancel.current?.focus()
        }}
      >
        <DialogTitle className="wrap-anywhere pr-8">{question.title}</DialogTitle>
        <p className="text-muted-foreground text-sm">{question.body}</p>
        <div className="flex justify-end gap-2">
          <Button
            ref={cancel}
            variant="ghost"
            data-ui-id={question.cancelUiId ?? `${uiId}-cancel`}
            onClick={() => answer(false)}
          >
            {t.gallery.infoCancel}
          </Button>
          <Button
            variant="destructive"
            data-ui-id={question.okUiId ?? `${uiId}-ok`}
            onClick={() => answer(true)}
          >
            {question.ok}
          </Button>
        </div>
      </DialogContent>
    </Dialog>
  )
}
