/*
 * Lays out an answer, the row beneath it and sections that fold. ChatAnswer opens the hover group
 * named "answer", on which an unpinned ChatAnswerFooter relies to become visible, so the footer
 * belongs inside it. The footer also needs a ChatViewProvider above it; the other two do not.
 */
import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../cn'
import { ChatCopyButton } from './ChatButtons'
import { CHAT_META, CHAT_PROCESS, hoverReveal, useChatView } from './ChatView'

export const ChatAnswer = ({ children, footer }: { children: ReactNode; footer?: ReactNode }) => (
  <div className="group/answer flex min-w-0 flex-col gap-4">
    {children}
    {footer}
  </div>
)

/** What can be done with an answer, and what it cost. */
export function ChatAnswerFooter(props: {
  /**
   * Only copied and checked for being blank; the footer does not show it.
   */
  answer: string
  facts: ReactNode[]
  actions?: ReactNode
  /** Seen also while the pointer is elsewhere. */
  pinned?: boolean
  uiId?: string
}) {
  const { answer, facts, actions, pinned, uiId } = props
  const { words } = useChatView()
  // Callers may pass null, false or an empty string for a fact they lack, and the dots then stand
  // only between facts that are shown. A bare number 0 is dropped as well, the text "0" is not.
  const known = facts.filter(Boolean)
  // Returning null rather than an empty row also spares the answer's column a gap.
  if (!answer.trim() && known.length === 0 && !actions) return null
  return (
    <div className={cn('-mt-2 flex min-w-0 items-center gap-1', CHAT_META, !pinned && hoverReveal('answer'))}>
      {answer.trim() && (
        <ChatCopyButton
          text={() => answer}
          label={words.copyAnswer}
          uiId={uiId === undefined ? undefined : `chat-copy-answer-${uiId}`}
        />
      )}
      {actions}
      <span className="min-w-0 truncate tabular-nums">
        {known.map((fact, index) => (
          <span key={index}>
            {index > 0 && ' · '}
            {fact}
          </span>
        ))}
      </span>
    </div>
  )
}

/** The caller holds whether it is open. */
export function ChatFold(props: {
  title: ReactNode
  open: boolean
  onToggle: () => void
  /**
   * Mounted only while open, so state held inside is lost on closing. The title can still be
   * toggled when there are none.
   */
  children?: ReactNode
  /** The title's tooltip. */
  hint?: string
  uiId?: string
}) {
  const { title, open, onToggle, children, hint, uiId } = props
  return (
    <div className="min-w-0">
      <button
        type="button"
        aria-expanded={open}
        title={hint}
        data-ui-id={uiId}
        onClick={onToggle}
        className={cn(
          'flex max-w-full items-center gap-1 rounded text-left outline-none transition-colors hover:text-foreground',
          'focus-visible:ring-[3px] focus-visible:ring-ring/50',
          CHAT_PROCESS,
        )}
      >
        <span className="min-w-0 truncate">{title}</span>
        <ChevronRight
          className={cn('size-4 shrink-0 transition-transform duration-150', open && 'rotate-90')}
        />
      </button>
      {open && children && <div className="py-1">{children}</div>}
    </div>
  )
}
