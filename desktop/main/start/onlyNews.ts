import { createHash } from 'node:crypto'
import { asList, type JsonRecord } from '../../../shared/narrow'
import type { ChatMessage } from '../../../shared/server/chat'
import type { TalkNews } from '../../bridge/account'

/**
 * A talk is read over and over while the agent answers in it, and a long one takes a page long to take in. So each
 * message has a mark made of all that it says, and comes as that alone when the page names it.
 */
export function onlyNews(talk: JsonRecord, known: readonly string[]): TalkNews {
  const has = new Set(known)
  const messages = (asList(talk.messages) as ChatMessage[]).map(message => {
    const mark = createHash('sha256').update(JSON.stringify(message)).digest('base64url')
    return has.has(mark) ? { mark } : { mark, message }
  })
  return { ...talk, messages }
}
