/*
 * Shows a message the user sent, folded if it is tall, with its buttons in a row beneath. An
 * effect measures the text and sets isLong; with isOpen, which the reader toggles, that decides
 * whether the text is clipped. The row shows on hover through the group named "message" on the
 * outer element. A ChatViewProvider must stand above for the words and the copying.
 */
import { RotateCcw } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { cn } from '../cn'
import { ChatCopyButton, ChatIconButton } from './ChatButtons'
import { CHAT_META, CHAT_TEXT, hoverReveal, useChatView } from './ChatView'

/** Long messages are folded to this height. */
const FOLD_PX = 192

export function ChatUserMessage(props: {
  text: string
  /** Copied in place of the text. */
  copyText?: string
  above?: ReactNode
  /** Stands before the buttons under the message. */
  meta?: ReactNode
  /** Stand behind them. */
  actions?: ReactNode
  /** Takes the conversation back to before this message. */
  onRewind?: () => void
  uiId: string
}) {
  const { text, above, meta, actions, onRewind, uiId } = props
  // With || an empty copyText falls back to the text too. If both are empty there is no copy
  // button.
  const copyText = props.copyText || text
  const { words } = useChatView()
  const content = useRef<HTMLParagraphElement>(null)
  // The layout effect measures before the browser paints, so a long message is not seen in full
  // first.
  const [isLong, setLong] = useState(false)
  const [isOpen, setOpen] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another height
  useLayoutEffect(() => {
    const element = content.current
    // While open, isLong keeps its last value, so the button that folds the message again stays. A
    // message without text has no paragraph to measure.
    if (isOpen || !element) return
    // scrollHeight counts the whole text even while maxHeight clips it; otherwise folding would
    // make the message look short and unfold it again. There is one pixel of slack: 193 is still
    // short, 194 is long.
    const measure = () => setLong(element.scrollHeight > FOLD_PX + 1)
    measure()
    // A change in width wraps the text anew and so changes its height without a render.
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [text, isOpen])
  const isFolded = isLong && !isOpen
  return (
    <div data-chat-user-message="" className="group/message flex min-w-0 flex-col items-end gap-1">
      {above}
      {text && (
        <div className={cn('max-w-[85%] rounded-2xl bg-foreground/6 px-4 py-2.5', CHAT_TEXT)}>
          <p
            ref={content}
            className={cn('wrap-anywhere select-text whitespace-pre-wrap', isFolded && 'overflow-hidden')}
            style={
              isFolded
                ? { maxHeight: FOLD_PX, maskImage: 'linear-gradient(black 60%, transparent)' }
                : undefined
            }
          >
            {text}
          </p>
          {isLong && (
            <button
              type="button"
              aria-expanded={isOpen}
              data-ui-id={`chat-user-fold-${uiId}`}
              onClick={() => setOpen(!isOpen)}
              className="rounded text-[13px] text-muted-foreground leading-5 outline-none hover:text-foreground focus-visible:ring-2 focus-visible:ring-ring/50"
            >
              {isOpen ? words.showLess : words.showMore}
            </button>
          )}
        </div>
      )}
      {(copyText || onRewind || meta || actions) && (
        <div className={cn('flex items-center', CHAT_META, hoverReveal('message'))}>
          {meta}
          {copyText && (
            <ChatCopyButton
              text={() => copyText}
              label={words.copyMessage}
              uiId={`chat-copy-message-${uiId}`}
            />
          )}
          {onRewind && (
            <ChatIconButton
              icon={<RotateCcw />}
              label={words.rewind}
              uiId={`chat-rewind-${uiId}`}
              onClick={onRewind}
            />
          )}
          {actions}
        </div>
      )}
    </div>
  )
}
