// Stands in for the chat while the tutorial's picture is open: everything the member can ask here was asked before.
import { LoaderCircle, Undo2 } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { toast } from 'sonner'
import { ChatAnswer, ChatAnswerFooter, ChatFold } from '../../../../kits/chat-view/ChatAnswer'
import { ChatIconButton } from '../../../../kits/chat-view/ChatButtons'
import { ChatScroller } from '../../../../kits/chat-view/ChatScroller'
import { ChatUserMessage } from '../../../../kits/chat-view/ChatUserMessage'
import { CHAT_META, CHAT_PROCESS, CHAT_TEXT, ChatViewProvider } from '../../../../kits/chat-view/ChatView'
import { cn } from '../../../../kits/cn'
import type { ColumnSize } from '../../../../kits/sidebar/ResizableSidebar'
import { HOWTO_MOVES, type HowtoMove } from '../../../../shared/howto'
import { enterBox, HOWTO_BOX, leaveHowtoBox } from '../chat/boxes'
import { ChatColumn } from '../chat/ChatColumn'
import { EraseOption } from '../chat/offers'
import { PlaceChips } from '../chat/PlaceChips'
import { Button } from '../components/ui/button'
import { openTab, useStore } from '../state/appState'
import { useStrings } from '../words/useStrings'
import { type HowtoMessage, talk, undoTalk, useHowto } from './tutorial'

/**
 * Shows recorded answers in the parts of the real chat. The member picks from the fixed moves and
 * can't type, and what was said comes from the tutorial's own state.
 */
export function TutorialChat({ size }: { size: ColumnSize }) {
  const t = useStrings()
  const { messages, talking } = useHowto()
  const hasChips = useStore(state => state.chips.length > 0)
  // Kept the same until the words change, so the parts that read this context aren't rendered
  // again with each new message.
  const view = useMemo(
    () => ({ words: t.chatView, onCopyFailed: () => void toast.error(t.chatView.copyFailed) }),
    [t],
  )
  // The tutorial's box is entered for as long as this column is mounted. `leaveHowtoBox` is
  // returned as the cleanup, so the two calls stay paired.
  useEffect(() => {
    enterBox(HOWTO_BOX)
    return leaveHowtoBox
  }, [])
  // Only an answer that is `done` uses up its question. After one that failed or was undone the
  // button can be pressed again; while one is being given, `talking` disables all of these buttons
  // at once.
  const isAsked = (kind: HowtoMove) =>
    messages.some(one => one.who === 'ai' && one.kind === kind && one.state === 'done')

  // `followKey` is the id of the last message, so it changes when a message is added and not while
  // an answer grows. With no messages it is undefined.
  return (
    <ChatColumn size={size}>
      <ChatViewProvider value={view}>
        <header className="flex h-10 shrink-0 items-center gap-2 px-4">
          <h2 className="min-w-0 flex-1 truncate font-medium">{t.chat}</h2>
          <FreeBadge>{t.howto.recorded}</FreeBadge>
        </header>
        <div data-ui-id="chat-thread" className="flex min-h-0 flex-1 flex-col">
          <ChatScroller followKey={messages.at(-1) && String(messages.at(-1)!.id)}>
            {messages.map(message =>
              message.who === 'member' ? (
                <ChatUserMessage key={message.id} text={message.text} uiId={String(message.id)} />
              ) : (
                <Said key={message.id} message={message} />
              ),
            )}
          </ChatScroller>
        </div>
        <div className="flex flex-col gap-2 px-3 pb-3">
          {hasChips && (
            <div data-ui-id="howto-chips" className="flex flex-wrap gap-2">
              <PlaceChips />
            </div>
          )}
          <div data-ui-id="howto-asks" className="flex flex-col items-start gap-2">
            {/* It comes and goes. Above the others it moves none of them away from under the pointer. */}
            <EraseOption className="h-8" />
            {(Object.keys(HOWTO_MOVES) as HowtoMove[]).map(kind => (
              <Button
                key={kind}
                variant="outline"
                data-ui-id={`howto-ask-${kind}`}
                disabled={talking || isAsked(kind)}
                onClick={() => void talk(kind).catch(() => toast.error(t.chatFailed))}
                className="h-auto min-h-8 max-w-full whitespace-normal rounded-2xl py-1 text-left font-normal"
              >
                {t.howto.asks[kind]}
              </Button>
            ))}
            <Button
              variant="ghost"
              data-ui-id="howto-own"
              onClick={() => openTab('pic')}
              className="rounded-2xl border border-dashed font-normal"
            >
              {t.howto.own}
            </Button>
          </div>
        </div>
      </ChatViewProvider>
    </ChatColumn>
  )
}

/**
 * Used here and in the tutorial's header. The caller's classes come last, which lets the header
 * hide the badge when its bar is narrow.
 */
export const FreeBadge = ({ children, className }: { children: string; className?: string }) => (
  <span
    data-ui-id="howto-free"
    className={cn(
      'shrink-0 whitespace-nowrap rounded-full bg-success/12 px-2 py-0.5 text-success text-xs',
      className,
    )}
  >
    {children}
  </span>
)

/**
 * One answer through its states: while talking it has no footer, when done it has a footer with
 * Undo, and when undone it keeps its text and footer but loses Undo and gains a note.
 */
function Said({ message }: { message: Extract<HowtoMessage, { who: 'ai' }> }) {
  const t = useStrings()
  // Belongs to one message, since the list is keyed by message id. The steps start folded, and
  // opening them in one answer leaves the others alone.
  const [isOpen, setOpen] = useState(false)
  // `fold` decides how the steps look. While it is empty, just the latest step shows beside a
  // spinner, or the thinking words if there is none yet. With steps A and B that is B; once `fold`
  // has a title, both stand under it.
  const { text, steps, fold, state } = message
  // A failure replaces the whole answer, including text and steps that had already come, and
  // offers no Undo. The question can be asked again from the buttons below.
  if (state === 'failed') {
    return (
      <p role="status" className="text-[13px] text-failure">
        {t.chatFailed}
      </p>
    )
  }
  return (
    <ChatAnswer
      footer={
        state !== 'talking' && (
          <ChatAnswerFooter
            answer={text}
            uiId={String(message.id)}
            facts={[t.howto.recorded]}
            pinned // a new member does not know yet where to look for Undo
            actions={
              state === 'done' && (
                <ChatIconButton
                  icon={<Undo2 />}
                  label={t.undo}
                  uiId="howto-undo"
                  onClick={() => void undoTalk(message).catch(() => toast.error(t.chatFailed))}
                />
              )
            }
          />
        )
      }
    >
      {fold ? (
        <ChatFold title={fold} open={isOpen} onToggle={() => setOpen(!isOpen)}>
          {steps.map(step => (
            <p key={step} className={CHAT_META}>
              {step}
            </p>
          ))}
        </ChatFold>
      ) : (
        <p className={cn('flex items-center gap-2', CHAT_PROCESS)}>
          <LoaderCircle className="size-4 animate-spin" />
          {steps.at(-1) ?? t.howto.thinking}
        </p>
      )}
      {text && <p className={cn('select-text whitespace-pre-wrap', CHAT_TEXT)}>{text}</p>}
      {state === 'undone' && <p className={CHAT_META}>{t.howto.undone}</p>}
    </ChatAnswer>
  )
}
