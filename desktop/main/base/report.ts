// The one place for errors that nobody else hears of. What it writes may be sent to us by a member, so it keeps what
// the programs said and drops what they quoted: names of files, addresses with their tokens, pieces of texts.

import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { messageOf } from '../../../shared/narrow'
import { PageError } from '../../shell/shell'
import { isCancelled } from './cancelling'

const MAX_BYTES = 256 * 1024
const QUIET_MS = 60 * 60 * 1000

let file: string | null = null
const toldAtMs = new Map<string, number>()

/**
 * Tells of an error on the terminal and in the log. `where` names the work that failed, in a few words of our own.
 * Work that fails the same way again and again is told of once an hour, and work that was stopped never.
 */
export function report(where: string, error: unknown) {
  if (isCancelled(error)) return
  const text = `${where}: ${describeError(error)}`
  const nowMs = Date.now()
  if (nowMs - (toldAtMs.get(text) ?? Number.NEGATIVE_INFINITY) < QUIET_MS) return
  if (toldAtMs.size >= 1000) toldAtMs.clear()
  toldAtMs.set(text, nowMs)
  console.warn(text)
  if (file) addTo(file, `${new Date(nowMs).toISOString()} ${text}\n`)
}

const EXPECTED = {
  gone: /^(ENOENT|ENOTDIR)$/,
  offline: /^(E(CONN|HOST|NET)\w+|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|EPIPE|UND_ERR_\w+|AbortError|TimeoutError)$/,
}

/**
 * Tells of an error that is no sign of an outcome which has to be expected. gone: a file or folder is not there.
 * offline: the server does not answer.
 */
export function reportUnless(outcome: keyof typeof EXPECTED, where: string, error: unknown) {
  const { name, code, cause } = Object(error) as {
    name?: unknown
    code?: unknown
    cause?: { code?: unknown }
  }
  const isExpected = [name, code, cause?.code].some(sign => EXPECTED[outcome].test(String(sign)))
  if (!isExpected) report(where, error)
}

/** For `catch`: tells of the error and goes on with something else. */
export const orReport =
  <T>(where: string, instead: T) =>
  (error: unknown): T => {
    report(where, error)
    return instead
  }

/** Whether the work went well. An error is told of, and counts as no. */
export function succeeds(where: string, work: () => boolean): boolean {
  try {
    return work()
  } catch (error) {
    report(where, error)
    return false
  }
}

/** From now on reports are kept in this folder, and so is the error that ends the process. */
export function keepReports(folder: string) {
  file = join(folder, 'errors.log')
  process.on('uncaughtExceptionMonitor', reportEnd)
  return () => {
    file = null
    process.off('uncaughtExceptionMonitor', reportEnd)
  }
}
const reportEnd = (error: unknown) => report('The end of the application', error)

function addTo(log: string, text: string) {
  try {
    mkdirSync(dirname(log), { recursive: true })
    const sizeBytes = statSync(log, { throwIfNoEntry: false })?.size ?? 0
    if (sizeBytes + Buffer.byteLength(text) > MAX_BYTES) renameSync(log, log.replace(/\.log$/, '.old.log'))
    appendFileSync(log, text)
  } catch (error) {
    file = null // a full disk or a locked folder: the terminal has to do
    console.warn(`No errors are kept: ${describeError(error)}`)
  }
}

export function describeError(error: unknown): string {
  if (!(error instanceof Error)) return ownWords(messageOf(error))
  const words = error instanceof PageError ? '' : ownWords(error.message)
  const { code } = error as { code?: unknown }
  const isTold = typeof code !== 'string' || words.includes(code) || !/^[A-Z][A-Z\d_]+$/.test(code)
  const said = [error.name, isTold ? '' : code, words]
  const places = [...(error.stack ?? '').matchAll(/^ +at .*?([^\\/(]+:\d+):\d+\)?$/gm)].slice(0, 5)
  const cause = error.cause === undefined ? '' : `\n  because of ${describeError(error.cause)}`
  return said.filter(Boolean).join(' ') + places.map(([, place]) => `\n    at ${place}`).join('') + cause
}

// Programs say first what went wrong and quote afterwards. So a message counts up to the first thing that is no plain
// word; where that is part of a longer name ("My film.mp4"), the words before it in the same breath go too. Names of
// plain words cannot be told from the rest: our own errors put them in quotes.
function ownWords(message: string): string {
  const text = message.replace(/\[[^\]]* @ 0x\w+\]/g, '').slice(0, 500) // ffmpeg's names of its parts
  const foreign =
    /(?<=^|\s)(?![([]?([A-Za-z]{1,20}(['-][a-z]{1,10})?|[A-Z_]{1,40}|\d{1,5})[)\],.:;]*(\s|$))\S/.exec(text)
  if (!foreign) return text.replace(/\s+/g, ' ').trim()
  const before = text.slice(0, foreign.index)
  const isQuoted = /["'`“‘/~([]/.test(foreign[0]) || /^\S+:[\\/]/.test(text.slice(foreign.index))
  const kept = isQuoted ? before : before.replace(/[^,:;([]*$/, '')
  return `${kept.replace(/\s+/g, ' ').trimStart()}…`
}
