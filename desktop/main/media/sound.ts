import { resolve } from 'node:path'
import type { Span } from '../../../shared/server/finder'
import { ffmpegPath, partArgs, run } from './ffmpeg'
import { probe } from './probe'

// Sound may begin after the picture, or break off for a while. Without this the words after it would come too early.
const WITH_SILENCE = ['-af', 'aresample=async=1:first_pts=0']

const extract = async (file: string, part: Span | undefined, to: string[], signal?: AbortSignal) => {
  // Phones add a second sound that ffmpeg cannot read, and it would choose the one with more channels.
  const { sounds } = await probe(file, signal)
  const track = sounds.includes(null) ? ['-map', `0:a:${sounds.findIndex(codec => codec !== null)}`] : []
  const input = ['-y', '-loglevel', 'error', ...partArgs(part), '-i', resolve(file), ...track]
  await run(ffmpegPath(), [...input, '-vn', ...WITH_SILENCE, '-ac', '1', '-ar', '16000', ...to], signal)
}

/** Mono 32-bit float samples at 16,000 Hz without a head, for the speech worker. */
export const extractAudio = (file: string, rawFile: string, signal?: AbortSignal, part?: Span) =>
  extract(file, part, ['-f', 'f32le', '-acodec', 'pcm_f32le', rawFile], signal)

/** The same sound as a 16-bit WAV file, for the system's speech program. */
export const extractWav = (file: string, wavFile: string, signal?: AbortSignal, part?: Span) =>
  extract(file, part, ['-acodec', 'pcm_s16le', wavFile], signal)
