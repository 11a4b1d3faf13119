// Where the next message is written: its words, pictures and the things that it points at.
import { Terminal } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { ChatAttachButton, ChatSendButton } from '../../../../kits/chat-view/ChatButtons'
import {
  ChatAttachmentCard,
  ChatAttachmentRow,
  ChatComposerBox,
  ChatComposerInput,
} from '../../../../kits/chat-view/ChatComposer'
import { useChatImageInput } from '../../../../kits/chat-view/chatImageInput'
import { AiPicker } from '../ai/AiPicker'
import { addImages } from '../chat/chatImages'
import { PlaceChips } from '../chat/PlaceChips'
import { setState, useStore } from '../state/appState'
import { useStrings } from '../words/useStrings'
import type { useChatThread } from './useChatThread'

/**
 * Puts together the next message from two sources. Draft, pictures and chips live in the app store
 * and so outlast this component, while sending, stopping, the choice of AI and problems belong to
 * the thread passed in. Files from the chooser, from paste and from drop meet in one function,
 * which hands them to addImages and keeps the number that was skipped. Enter and the send button
 * both call thread.send without arguments, so the message is not passed along from here.
 */
type Thread = ReturnType<typeof useChatThread>

export function Composer({ thread, options }: { thread: Thread; options?: ReactNode }) {
  const t = useStrings()
  const draft = useStore(state => state.draft)
  const images = useStore(state => state.images)
  // Selects a boolean and not the array, so a second chip does not change the selected value;
  // PlaceChips draws the chips themselves.
  const hasChips = useStore(state => state.chips.length > 0)
  // The strict comparison also gives false while there is no member in the store.
  const canRun = useStore(({ member }) => member?.runCommands === true)
  const chooser = useRef<HTMLInputElement>(null)
  const [skipped, setSkipped] = useState(0)
  const { messages, sending, waiting, short, problem, ai, aiChoices, setAi, ready } = thread

  // Each call replaces the count of the one before: after 2 skipped pictures, an addition that
  // skips none sets it to 0 and the note goes.
  const add = async (files: File[]) => setSkipped(await addImages(files))
  const { dragging, onPaste, dropHandlers } = useChatImageInput(files => void add(files))
  function removeImage(id: string, src: string) {
    // An object URL holds its image data in memory until it is revoked. The picture leaves the
    // store right after, so no card is left that needs the address.
    URL.revokeObjectURL(src)
    setState(state => ({ images: state.images.filter(image => image.id !== id) }))
  }
  // Spaces alone count as empty, and a picture without words does not. Chips are left out, so a
  // chip by itself does not enable the send button.
  const isEmpty = !draft.trim() && images.length === 0
  // Clears the note about skipped pictures when the box becomes empty, as after removing the last
  // picture. It runs on a change of isEmpty, so if files are skipped while the box is empty and
  // stays so, the note remains to be read.
  useEffect(() => {
    if (isEmpty) setSkipped(0)
  }, [isEmpty])
  // The message that the stop button needs for its id. While the thread waits but no message is
  // marked as running yet, this is undefined, and the button gets no onStop.
  const running = waiting && messages.find(({ role, status }) => role === 'user' && status === 'running')
  // One trouble is shown at a time: missing credits first, then the thread's problem, then skipped
  // pictures. With a problem and 2 skipped pictures, the problem is shown.
  const trouble = short ? t.outOfCredits : (problem ?? (skipped > 0 ? t.imagesSkipped(skipped) : null))

  // The options node can be truthy although its components draw nothing, so the CSS empty variant
  // hides that row where the test cannot.
  return (
    <div data-ui-id="chat-composer" className="@container flex shrink-0 flex-col gap-2 px-3 pb-3">
      {options && (
        <div data-ui-id="chat-options" className="flex flex-wrap gap-1.5 empty:hidden">
          {options}
        </div>
      )}
      <div className="flex items-center justify-between gap-2">
        <AiPicker choices={aiChoices} ai={ai} onChange={setAi} disabled={!ready} />
        {canRun && (
          <span
            data-ui-id="chat-can-run"
            title={t.agent.canRun}
            className="ml-auto flex shrink-0 items-center gap-1 text-muted-foreground text-xs"
          >
            <Terminal className="size-3.5" />
            <span className="sr-only @min-[440px]:not-sr-only">{t.agent.canRun}</span>
          </span>
        )}
      </div>
      <ChatComposerBox uiId="chat-box" dragging={dragging} {...dropHandlers}>
        {(images.length > 0 || hasChips) && (
          <ChatAttachmentRow>
            {images.map(({ id, name, src }) => (
              <ChatAttachmentCard
                key={id}
                uiId="chat-image"
                title={name}
                detail={t.chatImage}
                image={src}
                onRemove={() => removeImage(id, src)}
                removeLabel={t.removeImage(name)}
              />
            ))}
            <PlaceChips />
          </ChatAttachmentRow>
        )}
        <div className="flex items-end gap-1.5">
          <ChatAttachButton onClick={() => chooser.current!.click()} />
          <input
            ref={chooser}
            type="file"
            accept="image/*"
            multiple
            hidden
            onChange={({ currentTarget }) => {
              // Copied into an array before the value is cleared, because clearing the input also
              // empties its file list.
              const files = [...(currentTarget.files ?? [])]
              currentTarget.value = '' // the same file can be chosen again
              void add(files)
            }}
          />
          <ChatComposerInput
            data-ui-id="chat-input"
            aria-label={t.chatPlaceholder}
            value={draft}
            onChange={({ currentTarget }) => setState({ draft: currentTarget.value })}
            onPaste={onPaste}
            onKeyDown={event => {
              // This Enter may only choose a word of an input method.
              if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
              // Keeps a plain Enter from adding a line break to the draft. Shift+Enter has
              // returned above and still makes one.
              event.preventDefault()
              void thread.send()
            }}
          />
          <ChatSendButton
            busy={Boolean(running)}
            canSend={!isEmpty && !sending}
            onSend={() => void thread.send()}
            onStop={running ? () => void thread.act(running.id, 'stop') : undefined}
          />
        </div>
      </ChatComposerBox>
      {trouble && (
        <p role="status" data-ui-id="chat-problem" className="motion-fade text-failure text-xs">
          {trouble}
        </p>
      )}
    </div>
  )
}
