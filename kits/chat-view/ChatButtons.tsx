/*
 * Provides the chat's buttons in two shapes: square ones with an icon, on which copying is built,
 * and round ones, on which sending and attaching are built. The two base buttons work anywhere,
 * while those built on them take their words from useChatView and throw without a
 * ChatViewProvider. Only the copy button has state, namely whether it has just copied.
 */
import { ArrowUp, Check, Copy, Plus, Square } from 'lucide-react'
import { type ComponentProps, type ReactNode, useEffect, useRef, useState } from 'react'
import { cn } from '../cn'
import { useChatView } from './ChatView'

const COPIED_MS = 1500
const FOCUS = 'outline-none focus-visible:ring-[3px] focus-visible:ring-ring/50'

export function ChatIconButton(props: {
  icon: ReactNode
  label: string
  onClick: () => void
  disabled?: boolean
  uiId?: string
  className?: string
}) {
  const { icon, label, onClick, disabled, uiId, className } = props
  return (
    <button
      type="button"
      title={label}
      aria-label={label}
      data-ui-id={uiId}
      disabled={disabled}
      onClick={onClick}
      className={cn(
        'flex size-7 shrink-0 items-center justify-center rounded-md text-muted-foreground transition-colors',
        'hover:bg-foreground/7 hover:text-foreground disabled:pointer-events-none disabled:opacity-50 [&_svg]:size-4',
        FOCUS,
        className,
      )}
    >
      {icon}
    </button>
  )
}

/**
 * The clipboard is looked up at the click. Where the page has none, as outside a secure context,
 * this throws within the try of ChatCopyButton and counts as a failed copy.
 */
const toClipboard = (text: string) => navigator.clipboard.writeText(text)

/**
 * The text comes as a function that is called on click, so it is the one current at that moment.
 */
export function ChatCopyButton({ text, label, uiId }: { text: () => string; label: string; uiId?: string }) {
  const { words, copy = toClipboard, onCopyFailed } = useChatView()
  const [copied, setCopied] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Clears a reset that is still pending when the button goes away.
  useEffect(() => () => clearTimeout(timer.current), [])
  async function onClick() {
    const copying = text()
    // Blank text ends here, with neither a tick nor a call of onCopyFailed.
    if (!copying.trim()) return
    try {
      // Awaited so that the tick appears only after the copy has succeeded.
      await copy(copying)
    } catch {
      return onCopyFailed?.()
    }
    setCopied(true)
    // Another click starts the time over: after clicks at 0 and 1000 ms the tick goes at 2500, not
    // at 1500.
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setCopied(false), COPIED_MS)
  }
  return (
    <ChatIconButton
      icon={copied ? <Check className="motion-pop" /> : <Copy />}
      label={copied ? words.copied : label}
      uiId={uiId}
      onClick={() => void onClick()}
    />
  )
}

const TONES = {
  primary:
    'bg-brand text-brand-foreground hover:bg-brand/90 disabled:bg-foreground/10 disabled:text-muted-foreground',
  muted: 'bg-accent hover:bg-accent/80 disabled:opacity-40',
  outline: 'border text-muted-foreground hover:bg-accent disabled:opacity-40',
}

/**
 * The remaining props are spread last, so a caller can replace even the type. The className is
 * taken out beforehand, as it would otherwise replace the whole look.
 */
export function ChatRoundButton(
  props: ComponentProps<'button'> & { tone?: keyof typeof TONES; uiId?: string },
) {
  const { tone = 'primary', uiId, className, ...rest } = props
  return (
    <button
      type="button"
      data-ui-id={uiId}
      className={cn(
        'flex size-8.5 shrink-0 items-center justify-center rounded-full transition-colors disabled:cursor-default',
        FOCUS,
        TONES[tone],
        className,
      )}
      {...rest}
    />
  )
}

/**
 * One button with two roles. While busy it stops, whatever canSend says, and is disabled if there
 * is no onStop; otherwise it sends and is disabled unless canSend.
 */
export function ChatSendButton(props: {
  busy: boolean
  canSend: boolean
  onSend: () => void
  onStop?: () => void
  tone?: keyof typeof TONES
}) {
  const { busy, canSend, onSend, onStop, tone } = props
  const { words } = useChatView()
  return (
    <ChatRoundButton
      tone={tone}
      uiId={busy ? 'chat-stop' : 'chat-send'}
      aria-label={busy ? words.stop : words.send}
      title={busy ? words.stop : words.send}
      disabled={busy ? !onStop : !canSend}
      onClick={busy ? onStop : onSend}
    >
      {busy ? <Square className="size-3.5 fill-current" /> : <ArrowUp className="size-4" />}
    </ChatRoundButton>
  )
}

/**
 * The props come after the defaults, so a caller can change the label or tone id, but children
 * passed in give way to the plus.
 */
export function ChatAttachButton(props: ComponentProps<'button'>) {
  const { words } = useChatView()
  return (
    <ChatRoundButton
      tone="outline"
      uiId="chat-attach"
      aria-label={words.attach}
      title={words.attach}
      {...props}
    >
      <Plus className="size-4" />
    </ChatRoundButton>
  )
}
