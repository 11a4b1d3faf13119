// A conversation with the agent: what was said, what it does now, and the composer.
import { Check, Copy, MapPin, Plus, Undo2 } from 'lucide-react'
import { Fragment, memo, type ReactNode, useEffect, useMemo, useState } from 'react'
import { toast } from 'sonner'
import { ChatIconButton } from '../../../../kits/chat-view/ChatButtons'
import { ChatAttachmentCard } from '../../../../kits/chat-view/ChatComposer'
import { ChatScroller } from '../../../../kits/chat-view/ChatScroller'
import { ChatUserMessage } from '../../../../kits/chat-view/ChatUserMessage'
import { ChatViewProvider } from '../../../../kits/chat-view/ChatView'
import type { ChatMessage } from '../../../../shared/server/chat'
import type { ChatScope } from '../chat/scopes'
import { Button } from '../components/ui/button'
import { getGallery, loadGallery } from '../gallery/store'
import { ryAddress } from '../state/bridge'
import { useFailureText, useStrings } from '../words/useStrings'
import { Answer, FailedFacts, LiveAnswer, TryProcess } from './Answer'
import { Composer } from './Composer'
import { commandCount } from './messages'
import { PictureViewer } from './PictureViewer'
import { useAgentAsks } from './useAgentAsks'
import { useChatThread } from './useChatThread'

/**
 * Draws one conversation from what useChatThread returns for the scope. Messages with the role
 * 'ai' become an Answer; the others become a Said, with a LiveAnswer below while they run. The
 * Composer receives the whole thread object, so sending and stopping there act on the same state
 * that the header and the list read. Undo and retry go back to the thread through callbacks. The
 * state held here is the address of the opened picture: a click on a sent image sets it, and
 * closing the viewer sets it back to null.
 */
export function ChatThread({
  scope,
  title,
  options,
}: {
  scope: ChatScope | null
  title: string
  options?: ReactNode
}) {
  const t = useStrings()
  const thread = useChatThread(scope)
  const { messages, talk, undo, act, waiting, short } = thread
  const asks = useAgentAsks()
  const [picture, setPicture] = useState<string | null>(null)
  // The object keeps its identity until the strings change. Built inline, it would hand the
  // provider a new value on each render, and a thread renders often while an answer is written.
  const view = useMemo(
    () => ({ words: t.chatView, onCopyFailed: () => void toast.error(t.chatView.copyFailed) }),
    [t],
  )
  // Runs once per mount. A column that is mounted again after the gallery was loaded finds the
  // flag set and starts no second load.
  useEffect(() => {
    if (!getGallery().loaded) void loadGallery()
  }, [])

  // The follow key is the id of the last message as a string, or undefined in an empty
  // conversation, so it changes when a message is added and not while an answer grows. A running
  // message and its LiveAnswer share one keyed Fragment, so the message stays mounted when the
  // live part goes.
  return (
    <ChatViewProvider value={view}>
      <header className="flex h-10 shrink-0 items-center gap-0.5 pr-2 pl-4">
        <h2 className="min-w-0 flex-1 truncate font-medium">{title}</h2>
        {thread.canGoBack ? (
          <ChatIconButton icon={<Undo2 />} label={t.chatBack} uiId="chat-back" onClick={thread.goBack} />
        ) : (
          <ChatIconButton
            icon={<Plus />}
            label={t.newChat}
            uiId="chat-new"
            disabled={!thread.canStartNew}
            onClick={thread.startNew}
          />
        )}
        <ChatIconButton
          icon={thread.copied ? <Check className="motion-pop" /> : <Copy />}
          label={t.copyChat}
          uiId="chat-copy"
          disabled={messages.length === 0}
          onClick={() => void thread.copyAll()}
        />
      </header>
      <div data-ui-id="chat-thread" className="flex min-h-0 flex-1 flex-col">
        <ChatScroller followKey={messages.at(-1) && String(messages.at(-1)!.id)}>
          {messages.map(message =>
            message.role === 'ai' ? (
              <Answer key={message.id} message={message} onUndo={undo} />
            ) : (
              <Fragment key={message.id}>
                <Said
                  message={message}
                  canRetry={!waiting && !short}
                  onUndo={undo}
                  onRetry={act}
                  onPicture={setPicture}
                />
                {message.status === 'running' && <LiveAnswer talk={talk} message={message.id} asks={asks} />}
              </Fragment>
            ),
          )}
        </ChatScroller>
      </div>
      <Composer thread={thread} options={options} />
      <PictureViewer address={picture} title={t.chatImage} onClose={() => setPicture(null)} />
    </ChatViewProvider>
  )
}

/** What the member said, and what became of it where that was no answer. */
const Said = memo(
  function Said(props: {
    /**
     * Compared by identity in the memo, so a changed message must arrive as a new object; one
     * changed in place would not be drawn again. withOld in messages.ts returns the old object for
     * an unchanged record, which suits this comparison.
     */
    message: ChatMessage
    /**
     * False while the thread waits or is short, the state for which the composer says that credits
     * are out. The retry button then stays in place but is disabled.
     */
    canRetry: boolean
    onUndo: (message: ChatMessage) => void
    /**
     * This callback and onPicture take no part in the memo's comparison, so a row may go on
     * calling the one from an earlier render. For onPicture that is a state setter, whose identity
     * React keeps.
     */
    onRetry: (message: number, step: 'retry') => void
    onPicture: (address: string) => void
  }) {
    const { message, canRetry, onUndo, onRetry, onPicture } = props
    const { id, text, chips = [], status, agent } = message
    const t = useStrings()
    const attached = agent?.attached ?? []
    const isFailed = status === 'failed'
    // A failed message may have done work before it failed. With no changed files and 2 commands
    // this is true, and FailedFacts is drawn below the reason. commandCount accepts a list or a
    // plain number.
    const hasDone = agent && ((agent.changes?.length ?? 0) > 0 || commandCount(agent) > 0)
    // Becomes false when there is neither a picture nor a chip, so no empty row is put above the
    // text. The chip key joins kind and id because two kinds may use the same id.
    const cards = (attached.length > 0 || chips.length > 0) && (
      <div data-ui-id="chat-sent-cards" className="flex flex-wrap justify-end gap-2">
        {attached.map(image => {
          const address = ryAddress(`ry://chat-image/${image.id}`)
          return (
            <ChatAttachmentCard
              key={image.id}
              uiId="chat-sent-image"
              title={image.name}
              detail={t.chatImage}
              image={address}
              onOpen={() => onPicture(address)}
            />
          )
        })}
        {chips.map(chip => (
          <ChatAttachmentCard
            key={`${chip.kind} ${chip.id}`}
            uiId="chat-sent-chip"
            title={chip.label}
            icon={<MapPin />}
          />
        ))}
      </div>
    )
    // Undo shows on a failed message that can be undone and has not been yet. Once it is undone
    // the button goes, and FailedFacts appears even if hasDone is false. The tries are drawn
    // whatever the status is.
    return (
      <div className="flex min-w-0 flex-col gap-2">
        <ChatUserMessage text={text} uiId={String(id)} above={cards} />
        {isFailed && (
          <div className="flex flex-wrap items-center justify-end gap-2 text-[13px] text-failure">
            <Reason message={message} />
            {agent?.canUndo && !message.undone && (
              <Button
                size="xs"
                variant="outline"
                data-ui-id="chat-undo-unanswered"
                onClick={() => onUndo(message)}
              >
                <Undo2 />
                {t.undo}
              </Button>
            )}
            <Button size="xs" variant="outline" disabled={!canRetry} onClick={() => onRetry(id, 'retry')}>
              {t.retrySend}
            </Button>
          </div>
        )}
        {agent?.tries?.map(run => (
          <TryProcess key={run} run={run} />
        ))}
        {isFailed && (hasDone || message.undone) && <FailedFacts message={message} />}
      </div>
    )
  },
  (before, after) =>
    before.message === after.message && before.canRetry === after.canRetry && before.onUndo === after.onUndo,
)

/**
 * An endReason has a text of its own and wins over the error code. Without one, the code and the
 * error go to failureText together with the general chatFailed text.
 */
function Reason({ message: { endReason, errorCode, error } }: { message: ChatMessage }) {
  const t = useStrings()
  const failureText = useFailureText()
  return <span>{endReason ? t.failures[endReason] : failureText(errorCode, error, t.chatFailed)}</span>
}
