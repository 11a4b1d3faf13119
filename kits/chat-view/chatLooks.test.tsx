// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { control, show } from '../../desktop/renderer/src/state/testPage'
import { stringsFor } from '../../desktop/renderer/src/words/useStrings'
import { ChatFold } from './ChatAnswer'
import { ChatSendButton } from './ChatButtons'
import { ChatViewProvider } from './ChatView'

/**
 * Draws one fold and two send buttons under a single provider, then reads the fold's tooltip and
 * each button's background classes from the page.
 */
const nothing = () => {}

test('a fold shows its hint, and a muted send button has no colour of its own', async () => {
  await show(
    <ChatViewProvider value={{ words: stringsFor('en').chatView }}>
      <ChatFold uiId="fold" title="Read 4 files" hint="Show the steps" open={false} onToggle={nothing} />
      <ChatSendButton busy={false} canSend onSend={nothing} tone="muted" />
      <ChatSendButton busy canSend onSend={nothing} />
    </ChatViewProvider>,
  )
  expect(control('fold').title).toBe('Show the steps')
  // Only names that begin with "bg-" count, so a variant such as "hover:bg-…" is passed over. The
  // button with busy set is found as chat-stop.
  const fillOf = (uiId: string) => [...control(uiId).classList].filter(name => name.startsWith('bg-'))
  expect([fillOf('chat-send'), fillOf('chat-stop')]).toEqual([['bg-accent'], ['bg-brand']])
})
