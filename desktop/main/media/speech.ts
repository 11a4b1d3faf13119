// Speech becomes timed words in one of two ways: the system's own speech program, or a local model in a worker.

import { asString, isNumber, isRecord, type JsonRecord } from '../../../shared/narrow'
import { speechProgram } from '../../../shared/node/platform'
import type { Shell } from '../../shell/shell'
import { Cancelled, throwIfCancelled } from '../base/cancelling'
import { cutLines } from '../base/cutLines'
import { type Word, wordsFromPieces } from './captionLines'
import { start } from './ffmpeg'
import type { SpeechJob } from './recogniseSpeech'
import { createSpeechModel, type SpeechModelDeps } from './speechModel'

/**
 * Passed to the system's program in this order, after the path of the WAV file.
 */
export const SPEECH_LOCALES = ['zh-CN', 'en-US']

export type SpeechDeps = SpeechModelDeps & {
  /** The application's own native programs. */
  binDir: string
  /** The core's built files. */
  coreDir: string
  startWorker: Shell['startWorker']
}
type OnProgress = (fraction: number) => void

export function createSpeech(deps: SpeechDeps) {
  const systemSpeech = () => speechProgram(deps)

  function transcribe(
    raw: string,
    modelDir: string,
    signal: AbortSignal,
    onProgress: OnProgress,
  ): Promise<Word[]> {
    return new Promise((resolve, reject) => {
      // Thrown inside the executor, this becomes a rejection, so a signal that was aborted
      // beforehand never starts a worker.
      throwIfCancelled(signal)
      const worker = deps.startWorker({ name: 'Lumaquill speech', entry: 'transcribe' })
      // Words, errors, exits and cancelling all end here. A killed worker may still report its
      // exit, which leads back here through `fail`; a promise settles only once, so that later
      // rejection changes nothing.
      const finish = (settle: () => void) => {
        signal.removeEventListener('abort', cancel)
        worker.kill()
        settle()
      }
      const fail = (text: string) => finish(() => reject(new Error(text)))
      const cancel = () => finish(() => reject(new Cancelled()))
      signal.addEventListener('abort', cancel, { once: true })
      worker.onMessage(message => {
        if (!isRecord(message)) return
        if (isNumber(message.progress)) onProgress(message.progress)
        if (Array.isArray(message.words)) finish(() => resolve(message.words as Word[]))
        if (typeof message.error === 'string') fail(message.error)
      })
      // Whatever its exit code: a worker that ended has nothing more to say.
      worker.onExit(exitCode => fail(`speech recognition stopped (${exitCode})`))
      // Sent last, when the handlers for messages, exit and cancelling are in place, so that no
      // answer can be missed.
      worker.send({ raw, modelDir } satisfies SpeechJob)
    })
  }

  return { systemSpeech, recognize, transcribe, ...createSpeechModel(deps) }
}

/** Runs the system's speech program over a WAV file. */
export async function recognize(
  program: string,
  wavFile: string,
  signal: AbortSignal,
  onAssets: OnProgress,
  onProgress: OnProgress,
): Promise<{ words: Word[]; locale: string | null }> {
  // Null means that no line has brought words yet. An empty list is a result too: it is truthy, so
  // a silent recording returns no words instead of failing.
  let words: Word[] | null = null
  let locale: string | null = null
  let failure = ''
  function take(line: string) {
    const said = jsonOf(line)
    if (isNumber(said.assets)) onAssets(said.assets)
    if (isNumber(said.progress)) onProgress(said.progress)
    // A later list replaces the earlier one and is not added to it, so the program's last list
    // counts. A malformed piece, such as one without `e`, is dropped by itself and the others
    // stay.
    if (Array.isArray(said.words)) words = wordsFromPieces(said.words.filter(isPiece))
    locale = asString(said.locale) || locale
    failure = asString(said.error) || failure
  }

  const args = [wavFile, ...SPEECH_LOCALES]
  // A script cannot be relied on to start by itself, so the executable of this process runs it,
  // with the script's path as first argument.
  const [command, commandArgs] = program.endsWith('.js')
    ? [process.execPath, [program, ...args]]
    : [program, args]
  const { child, ended } = start(command, commandArgs, { signal, input: 'ignore', output: 'pipe' })
  const lines = cutLines(take)
  // Decoding in the stream keeps a character whole when its bytes are split between two chunks, as
  // can happen with Chinese text.
  child.stdout?.setEncoding('utf8').on('data', lines.add)
  const { exitCode, complaints } = await ended
  // Comes before the result is judged, so that a cancelled run is reported as cancelled and not as
  // a failed recognition.
  throwIfCancelled(signal)
  // The last line may have come without a line break and would otherwise be lost.
  take(lines.rest())
  // Words count whatever the exit code. Without them, the program's own error comes first, then
  // the end of its complaints.
  if (words) return { words, locale }
  const reason = failure || complaints.slice(-2000).trim() || 'no result'
  throw new Error(`speech recognition failed (${exitCode}): ${reason}`)
}

function jsonOf(line: string): JsonRecord {
  try {
    const value: unknown = JSON.parse(line)
    return isRecord(value) ? value : {}
  } catch {
    return {} // programs chatter
  }
}

const isPiece = (value: unknown): value is Word =>
  isRecord(value) && typeof value.w === 'string' && isNumber(value.s) && isNumber(value.e)
