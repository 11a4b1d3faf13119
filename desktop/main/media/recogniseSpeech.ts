// The work of the speech worker, apart from the recognizer itself.

import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { messageOf } from '../../../shared/narrow'
import { type Word, wordsFromTokens } from './captionLines'
import { cutPoints, SAMPLE_RATE } from './speechAudio'

/** `raw`: mono 32-bit float samples at 16,000 Hz. */
export type SpeechJob = { raw: string; modelDir: string }
export type SpeechMessage = { progress: number } | { words: Word[] } | { error: string }
export type Recognizer = (samples: Float32Array) => {
  tokens: string[]
  timestamps?: number[]
  durations?: number[]
}

/**
 * Failures of the work do not reject: they go out through send as an error message. The recognizer
 * is opened before the file, so that its failure leaves no file to close.
 */
export async function recogniseSpeech(
  { raw, modelDir }: SpeechJob,
  openRecognizer: (modelDir: string) => Promise<Recognizer>,
  send: (message: SpeechMessage) => void,
): Promise<void> {
  try {
    const recognize = await openRecognizer(modelDir)
    const file = openSync(raw, 'r')
    try {
      // Counts in samples of 4 bytes: start 320,400 means byte 1,281,600.
      const read = (start: number, count: number) => {
        const samples = new Float32Array(count)
        readSync(file, samples, 0, count * 4, start * 4)
        return samples
      }
      // Rounding down drops the bytes of an unfinished last sample.
      const cuts = cutPoints(Math.floor(fstatSync(file).size / 4), read)
      const pieces = cuts.length - 1
      const words: Word[] = []
      for (let piece = 0; piece < pieces; piece++) {
        const start = cuts[piece]!
        const { tokens, timestamps, durations } = recognize(read(start, cuts[piece + 1]! - start))
        // Tokens are timed from the start of their piece. One at 1 s in a piece cut at sample
        // 320,400 belongs at 20.025 + 1 = 21.025 s.
        words.push(...wordsFromTokens(tokens, timestamps, durations, start / SAMPLE_RATE))
        send({ progress: (piece + 1) / pieces })
      }
      send({ words })
    } finally {
      closeSync(file)
    }
  } catch (error) {
    send({ error: messageOf(error) })
  }
}
