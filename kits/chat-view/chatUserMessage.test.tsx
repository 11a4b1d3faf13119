// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { control, isShown, press, show } from '../../desktop/renderer/src/state/testPage'
import { stringsFor } from '../../desktop/renderer/src/words/useStrings'
import { ChatUserMessage } from './ChatUserMessage'
import { ChatViewProvider } from './ChatView'

// Draws messages under one provider and checks which buttons each gets and what pressing them
// does. Here the first message has text but no onRewind, so only its copy button shows; the second
// has onRewind but empty text, so only going back is offered.
test('a message can be gone back to where the screen knows how, also one of pictures alone', async () => {
  const onRewind = vi.fn()
  await show(
    <ChatViewProvider value={{ words: stringsFor('en').chatView }}>
      <ChatUserMessage uiId="1" text="Hello" />
      <ChatUserMessage uiId="2" text="" onRewind={onRewind} />
    </ChatViewProvider>,
  )
  const buttons = ['chat-copy-message-1', 'chat-rewind-1', 'chat-copy-message-2', 'chat-rewind-2']
  expect(buttons.map(isShown)).toEqual([true, false, false, true])
  await press('chat-rewind-2')
  expect(onRewind).toHaveBeenCalledOnce()
})

test('the screen may say what is copied and how, and put its own things around the buttons', async () => {
  // The first call rejects and later ones resolve, so one mock covers both outcomes in the order
  // of the presses.
  const copy = vi
    .fn<(text: string) => Promise<void>>()
    .mockResolvedValue()
    .mockRejectedValueOnce(new Error('busy'))
  const onCopyFailed = vi.fn()
  await show(
    <ChatViewProvider value={{ words: stringsFor('en').chatView, copy, onCopyFailed }}>
      <ChatUserMessage uiId="1" text="Hello" copyText="Hello [title]" />
      <ChatUserMessage
        uiId="2"
        text=""
        copyText="[picture]"
        meta={<i data-ui-id="time" />}
        actions={<i data-ui-id="edit" />}
      />
      <ChatUserMessage uiId="3" text="" meta={<i data-ui-id="alone" />} />
    </ChatViewProvider>,
  )
  const buttons = ['chat-copy-message-1', 'chat-copy-message-2']
  for (const button of buttons) await press(button)
  expect(copy.mock.calls).toEqual([['Hello [title]'], ['[picture]']])
  // The failed copy leaves its button's title as it was; only the second press turns to "Copied".
  expect(buttons.map(button => control(button).title)).toEqual(['Copy this message', 'Copied'])
  expect(onCopyFailed).toHaveBeenCalledOnce()

  // Lists everything beside an element in page order. A neighbour without an id would show as
  // null, so the third message, with nothing to copy, is proved to hold its meta alone.
  const rowOf = (uiId: string) =>
    [...control(uiId).parentElement!.children].map(one => one.getAttribute('data-ui-id'))
  expect([rowOf('time'), rowOf('alone')]).toEqual([['time', 'chat-copy-message-2', 'edit'], ['alone']])
})
