// What the parts of a chat are told by the screen that shows them: their words, how to copy, and whom to tell when
// that fails.
import { createContext, useContext } from 'react'

export type ChatViewWords = {
  copyMessage: string
  copyAnswer: string
  copied: string
  rewind: string
  showMore: string
  showLess: string
  toBottom: string
  send: string
  stop: string
  attach: string
}
export type ChatView = {
  words: ChatViewWords
  /** In place of the system's clipboard. */
  copy?: (text: string) => Promise<void>
  onCopyFailed?: () => void
}

const Context = createContext<ChatView | null>(null)
export const ChatViewProvider = Context.Provider

export function useChatView(): ChatView {
  const view = useContext(Context)
  if (!view) throw new Error('chatViewKit: wrap the chat in <ChatViewProvider>')
  return view
}

/** Answers and what the member said. */
export const CHAT_TEXT = 'text-[15px] leading-6'
export const CHAT_PROCESS = `${CHAT_TEXT} text-muted-foreground`
export const CHAT_META = 'text-[13px] leading-6 text-muted-foreground'

/** A row that shows when its message is looked at. */
export const hoverReveal = (group: 'answer' | 'message') =>
  ({
    answer:
      'opacity-0 transition-opacity duration-150 group-hover/answer:opacity-100 focus-within:opacity-100 pointer-coarse:opacity-100',
    message:
      'opacity-0 transition-opacity duration-150 group-hover/message:opacity-100 focus-within:opacity-100 pointer-coarse:opacity-100',
  })[group]
