// The only file that starts ffmpeg and ffprobe. Everything else describes its work as a list of arguments, so
// that cancelling, progress and error text are solved once, here.

import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { constants, setPriority } from 'node:os'
import { join, resolve } from 'node:path'
import type { Writable } from 'node:stream'
import { endWithUs, OWN_GROUP } from '../../../shared/node/endGroup'
import { exe, IS_WINDOWS } from '../../../shared/node/platform'
import { PICTURE_FILE } from '../../../shared/pictureTypes'
import type { Span } from '../../../shared/server/finder'
import { throwIfCancelled } from '../base/cancelling'

// The folder of the programs that ship with the application comes by this variable, so that workers find them
// too. Without it the computer's own programs are used.
function programPath(name: string): string {
  const file = exe(name)
  const shipped = process.env.LUMAQUILL_BIN && join(process.env.LUMAQUILL_BIN, file)
  return shipped && existsSync(shipped) ? shipped : file
}
export const ffmpegPath = () => programPath('ffmpeg')
export const ffprobePath = () => programPath('ffprobe')

// What a file may be, whatever its name says. A playlist would make ffmpeg open other films of this computer.
const FORMATS = [
  'mov,matroska,webm,mpegts,mpeg,mpegvideo,avi,flv,asf,ogg,mxf,dv,nut,wav,mp3,aac,flac',
  'image2,image2pipe,jpeg_pipe,png_pipe,webp_pipe,gif_pipe,bmp_pipe,gif',
  'rawvideo,s16le,f32le,lavfi', // only where we name them
].join(',')

const withFormats = (args: string[]) =>
  args.flatMap(arg => (arg === '-i' ? ['-format_whitelist', FORMATS, arg] : [arg]))

export type RunOptions = {
  cwd?: string
  /** Laid over the core's own. */
  env?: Record<string, string>
  /** A file that the program reads as its standard input. */
  stdin?: string
  /** For work that nobody waits for: it gives way to everything else. */
  background?: boolean
}

/**
 * Answers what the program writes to its standard output. An abort ends the program with everything that it
 * started and fails with "cancelled" only once it is gone, so that its files are free again.
 */
export async function run(
  program: string,
  args: string[],
  signal?: AbortSignal,
  onOutput?: (text: string) => void,
  { stdin, ...options }: RunOptions = {},
): Promise<string> {
  const source = stdin === undefined ? null : await open(stdin)
  try {
    const started = start(program, args, {
      ...options,
      signal,
      input: source?.fd ?? 'ignore',
      output: 'pipe',
    })
    const output = textOf(started.child, onOutput)
    const { exitCode, complaints } = await started.ended
    throwIfCancelled(signal)
    if (exitCode !== 0) throw new Error(complaints.split('\n').slice(-3).join(' ') || `exit ${exitCode}`)
    return output()
  } finally {
    await source?.close()
  }
}

/** Collects what the program writes to its standard output. */
function textOf({ stdout }: ChildProcess, onOutput?: (text: string) => void): () => string {
  let output = ''
  stdout?.setEncoding('utf8').on('data', (text: string) => {
    output += text
    onOutput?.(text)
  })
  return () => output
}

export type RawFilm = { width: number; height: number; fps: number }

/** An input of frames as they lie in memory: four bytes a pixel, red, green, blue and alpha. */
export const rawFrames = ({ width, height, fps }: RawFilm): string[] => [
  ...['-f', 'rawvideo', '-pix_fmt', 'rgba', '-s', `${width}x${height}`, '-framerate', String(fps), '-i', '-'],
]

/** Whoever writes may know that a frame looks as the one before. */
export type WriteFrame = (frame: Uint8Array, isRepeated?: boolean) => Promise<void>
export type FeedFrames = (write: WriteFrame) => Promise<void>

/**
 * Runs ffmpeg over the frames that `feed` writes, holding no more than the one being written, and answers its output.
 * An abort fails with whatever ffmpeg says; callers that need to tell a cancel look at their signal.
 */
export async function pipeToFfmpeg(
  args: string[],
  feed: FeedFrames,
  signal?: AbortSignal,
  { cwd }: Pick<RunOptions, 'cwd'> = {},
): Promise<string> {
  const { child, ended, kill } = start(ffmpegPath(), args, { signal, cwd, input: 'pipe', output: 'pipe' })
  const output = textOf(child)
  const input = child.stdin as Writable
  input.on('error', () => {}) // a broken pipe only says that ffmpeg ended, and `ended` says why

  let done = false
  const finished = ended.then(({ exitCode, complaints }) => {
    if (exitCode !== 0) throw new Error(complaints || `ffmpeg ${exitCode}`)
    done = true
  })
  const closed = finished.then(() => {
    throw new Error('ffmpeg takes no more frames')
  })
  closed.catch(() => {}) // told by the next write, or by `finished`

  const write: WriteFrame = frame => {
    const taken = new Promise<void>(resolve => input.write(frame, error => !error && resolve()))
    return Promise.race([taken, closed])
  }
  try {
    // ffmpeg may have all it needs before the last frame. Nor does a failure wait for a frame being drawn: the
    // next write tells `feed`.
    await Promise.race([feed(write), finished])
    input.end()
    await finished
  } catch (error) {
    if (!done) {
      kill()
      await ended.catch(() => {}) // `error` tells it
      throw error
    }
  }
  return output()
}

/**
 * Runs ffmpeg and hands over what it writes to its standard output in blocks of that size, each as soon as it is
 * whole. ffmpeg waits while a block is looked at, so that only those are in memory that the caller keeps.
 */
export async function readFromFfmpeg(
  args: string[],
  blockBytes: number,
  onBlock: (block: Buffer) => unknown,
): Promise<void> {
  const { child, ended, kill } = start(ffmpegPath(), args, { input: 'ignore', output: 'pipe' })
  try {
    let block = Buffer.allocUnsafeSlow(blockBytes)
    let filled = 0
    for await (const chunk of child.stdout as AsyncIterable<Buffer>) {
      for (let read = 0; read < chunk.length; ) {
        const copied = chunk.copy(block, filled, read)
        read += copied
        filled += copied
        if (filled < blockBytes) continue
        await onBlock(block)
        block = Buffer.allocUnsafeSlow(blockBytes)
        filled = 0
      }
    }
    const { exitCode, complaints } = await ended
    if (exitCode !== 0) throw new Error(complaints || `ffmpeg ${exitCode}`)
  } catch (error) {
    kill()
    await ended.catch(() => {}) // `error` tells it
    throw error
  }
}

type StartOptions = Omit<RunOptions, 'stdin'> & {
  signal?: AbortSignal
  /** A number is that of an open file. */
  input: 'ignore' | 'pipe' | number
  output: 'ignore' | 'pipe'
}

/** For programs whose exit code and complaints the caller reads itself. */
export function start(program: string, args: string[], options: StartOptions) {
  const { signal, cwd, env, background, input, output } = options
  throwIfCancelled(signal)
  const isOurs = [ffmpegPath(), ffprobePath()].includes(program)
  const child = spawn(program, isOurs ? withFormats(args) : args, {
    cwd,
    env: { ...process.env, ...env },
    stdio: [input, output, 'pipe'],
    windowsHide: true,
    ...OWN_GROUP,
  })
  if (background && child.pid) giveWay(child.pid)
  const kill = endWithUs(child)
  signal?.addEventListener('abort', kill, { once: true })

  let complaints = ''
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    complaints = (complaints + text).slice(-100_000) // a damaged video can complain about every frame
  })
  const ended = new Promise<{ exitCode: number | null; complaints: string }>((resolve, reject) => {
    child.on('error', reject)
    // Not 'exit': only now is everything read that the program wrote.
    child.on('close', exitCode => resolve({ exitCode, complaints: complaints.trim() }))
  }).finally(() => signal?.removeEventListener('abort', kill))
  ended.catch(() => {}) // told to whoever waits for it
  return { child, ended, kill }
}

function giveWay(pid: number) {
  try {
    setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL)
  } catch {
    // it has ended already, or the system allows no change: it is only quicker then
  }
}

/**
 * Reads the output of a run with `-progress pipe:1`. It never tells more than 0.99: the end of the run is the
 * caller's to tell.
 */
export function progressOf(durationSeconds: number, onProgress: (fraction: number) => void) {
  return (output: string) => {
    // "N/A" stands there before the first frame and is passed over.
    const times = [...output.matchAll(/^out_time_us=(\d+)/gm)]
    const last = times.at(-1)
    if (last && durationSeconds > 0) onProgress(Math.min(0.99, Number(last[1]) / 1e6 / durationSeconds))
  }
}

/** How many frames such a run wrote. */
export const framesWritten = (output: string) =>
  Number([...output.matchAll(/^frame=\s*(\d+)/gm)].at(-1)?.[1] ?? 0)

/** Seconds as ffmpeg reads them. JavaScript writes small numbers as "1e-7", which ffmpeg refuses. */
export function secondsText(seconds: number): string {
  const text = String(seconds)
  return text.includes('e') ? seconds.toFixed(9).replace(/\.?0+$/, '') : text
}

/** Seek arguments for a part of a video, to stand before its input. */
export const partArgs = (part?: Span): string[] =>
  part ? ['-ss', secondsText(part.from), '-t', secondsText(Math.max(0.1, part.to - part.from))] : []

/**
 * The file as an input, to be spread into the arguments, with what the run needs for it. A picture goes in on the
 * standard input: in its name, or that of any folder above it, "50%discount" would be read as the pattern of a series.
 */
export const inputOf = (file: string): { args: string[]; options: Pick<RunOptions, 'stdin'> } =>
  PICTURE_FILE.test(file)
    ? { args: ['-i', '-'], options: { stdin: file } }
    : { args: ['-i', resolve(file)], options: {} }

/** A path as a value inside a filter argument, which ffmpeg unquotes twice. */
export function filterPath(path: string, windows = IS_WINDOWS): string {
  const slashed = windows ? path.replaceAll('\\', '/') : path
  return `'${slashed.replace(/[\\':]/g, '\\$&').replaceAll("'", "'\\''")}'`
}
