// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { isShown, press, show } from '../../desktop/renderer/src/state/testPage'
import { stringsFor } from '../../desktop/renderer/src/words/useStrings'
import { ChatUserMessage } from './ChatUserMessage'
import { ChatViewProvider } from './ChatView'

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
