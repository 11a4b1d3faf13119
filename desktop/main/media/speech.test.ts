/*
 * Tests the way from sound to timed words, and the fetching of the model. Sounds made in memory
 * check where the cuts fall and that the words of each piece land at the right time. A fake worker
 * and small programs written to disk play the other side of the process boundary, so that answers,
 * failures and cancelling can be set off at will. The model comes from local servers whose answers
 * each test chooses.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { afterAll, expect, test, vi } from 'vitest'
import type { Worker } from '../../shell/shell'
import { recogniseSpeech, type SpeechMessage } from './recogniseSpeech'
import { createSpeech, recognize } from './speech'
import { cutPoints } from './speechAudio'
import { createSpeechModel } from './speechModel'

const dir = mkdtempSync(join(tmpdir(), 'speech-'))
const servers: Server[] = []
afterAll(() => {
  for (const server of servers) server.closeAllConnections()
  rmSync(dir, { recursive: true })
})
const newDir = () => mkdtempSync(join(dir, 'case-'))
const ignore = () => {}

const SECOND = 16_000
const quiet = (value: number) => (_start: number, count: number) => new Float32Array(count).fill(value)

// Up to 25 s, or 400,000 samples, stay one piece. One sample more and even silence is cut at
// 240,400, which is 15.025 s. No sound still gives two cuts, hence one empty piece, for which
// recogniseSpeech can report progress 1 of 1.
test.each([
  { what: 'nothing', samples: 0, read: quiet(0), cuts: [0, 0] },
  { what: '25 s', samples: 25 * SECOND, read: quiet(0), cuts: [0, 400_000] },
  { what: 'silence a sample longer', samples: 25 * SECOND + 1, read: quiet(0), cuts: [0, 240_400, 400_001] },
  {
    what: 'sound that is no number',
    samples: 30 * SECOND,
    read: quiet(Number.NaN),
    cuts: [0, 400_000, 480_000],
  },
  {
    what: 'a last quiet moment',
    samples: 26 * SECOND,
    // Silence fills the last 1600 samples of whatever stretch is asked for, and the cut moves to
    // 1200 samples before the 25 s.
    read: (_: number, count: number) => new Float32Array(count).fill(1).fill(0, count - 1600),
    cuts: [0, 398_800, 416_000],
  },
])('cuts $what', ({ samples, read, cuts }) => expect(cutPoints(samples, read)).toEqual(cuts))

test('the worker hears every piece at its place', async () => {
  const raw = join(newDir(), 'audio.f32')
  // The only quiet second lies from 20 to 21 s, so the cut is expected in it, at sample 320,400 or
  // 20.025 s.
  const samples = new Float32Array(30 * SECOND).fill(0.5).fill(0, 20 * SECOND, 21 * SECOND)
  // Two stray bytes make no whole sample: the pieces must still add up to 480,000.
  writeFileSync(raw, Buffer.concat([Buffer.from(samples.buffer), Buffer.from('xx')]))
  const said: SpeechMessage[] = []
  const heard: number[] = []
  const job = { raw, modelDir: '/model' }
  await recogniseSpeech(
    job,
    async () => piece => {
      heard.push(piece.length)
      return { tokens: [' a', 'b'], timestamps: [1, 2], durations: [0.5, 0] }
    },
    message => said.push(message),
  )
  expect(heard).toEqual([320_400, 159_600])
  // The second token starts at 2 s with a duration of 0, yet the word ends at 2.08. In the second
  // piece both times are 20.025 s later.
  const words = [
    { w: 'ab', s: 1, e: 2.08 },
    { w: 'ab', s: 21.025, e: expect.closeTo(22.105, 6) },
  ]
  expect(said).toEqual([{ progress: 0.5 }, { progress: 1 }, { words }])
  await recogniseSpeech(
    job,
    () => Promise.reject(new Error('no model')),
    message => said.push(message),
  )
  expect(said.at(-1)).toEqual({ error: 'no model' })
})

/**
 * Runs transcribe on a worker that does nothing by itself: a test plays its messages and its exit
 * through heard. The tests do so without waiting, so transcribe must have set its listeners by the
 * time it returns.
 */
function workerOf() {
  const heard = {
    message: ignore as (message: unknown) => void,
    exit: ignore as (code: number | null) => void,
  }
  const sent: unknown[] = []
  let kills = 0
  const worker: Worker = {
    send: message => sent.push(message),
    onMessage: listener => {
      heard.message = listener
      return ignore
    },
    onExit: listener => {
      heard.exit = listener
      return ignore
    },
    kill: () => {
      kills++
    },
  }
  const dirs = { userDataDir: dir, homeDir: dir, binDir: dir, coreDir: dir }
  const { transcribe } = createSpeech({ ...dirs, startWorker: () => worker })
  const stop = new AbortController()
  const progress: number[] = []
  const answer = transcribe('/a.f32', '/model', stop.signal, fraction => progress.push(fraction))
  // The count goes out as a function, for the number itself would be copied while still 0.
  return { heard, sent, stop, answer, progress, kills: () => kills }
}

test('a speech worker always gives one clear answer', async () => {
  const good = workerOf()
  good.heard.message({ progress: 0.5 })
  good.heard.message({ words: [{ w: 'hi', s: 0, e: 1 }] })
  // An exit after the words must not turn the answer into a failure.
  good.heard.exit(null)
  expect(await good.answer).toEqual([{ w: 'hi', s: 0, e: 1 }])
  expect([good.sent, good.progress, good.kills() > 0]).toEqual([
    [{ raw: '/a.f32', modelDir: '/model' }],
    [0.5],
    true,
  ])

  for (const code of [0, 1, null]) {
    const ended = workerOf()
    ended.heard.exit(code)
    await expect(ended.answer).rejects.toThrow(`speech recognition stopped (${code})`)
  }
  const failed = workerOf()
  failed.heard.message({ error: 'bad model' })
  await expect(failed.answer).rejects.toThrow('bad model')
  const cancelled = workerOf()
  cancelled.stop.abort()
  await expect(cancelled.answer).rejects.toThrow('cancelled')
  expect(cancelled.kills()).toBe(1)
})

const programOf = (code: string) => {
  const file = join(newDir(), 'program.js')
  writeFileSync(file, code)
  return file
}
/**
 * Gives the code of a program that prints each item on a line: strings as they are, the rest as
 * JSON. The outer JSON.stringify turns that line into a literal for the source.
 */
const say = (...lines: unknown[]) =>
  lines
    .map(line => `console.log(${JSON.stringify(typeof line === 'string' ? line : JSON.stringify(line))})`)
    .join('\n')

test('the words of a speech program count, whatever else it says', async () => {
  const { signal } = new AbortController()
  const told: number[] = []
  const tell = (fraction: number) => told.push(fraction)
  const first = { words: [{ w: 'no', s: 0, e: 1 }] }
  // The later words replace the earlier ones, the exclamation mark joins the word before it, and
  // null is dropped. Neither the late error nor exit code 3 takes the result away.
  const last = { words: [{ w: 'Hi', s: 0, e: 1 }, { w: '!', s: 1, e: 1 }, null], locale: 'zh-CN' }
  const talker = programOf(
    say('noise', { assets: 0.25 }, { progress: 0.5 }, first, last, { error: 'late' }) +
      '\nprocess.exitCode = 3',
  )
  expect(await recognize(talker, '/a.wav', signal, tell, tell)).toEqual({
    words: [{ w: 'Hi!', s: 0, e: 1 }],
    locale: 'zh-CN',
  })
  expect(told).toEqual([0.25, 0.5])

  // The reason comes from the program's own error or from stderr, and is "no result" when both are
  // silent.
  const hear = (code: string) => recognize(programOf(code), '/a.wav', signal, ignore, ignore)
  await expect(hear(say({ error: 'no speech' }))).rejects.toThrow('speech recognition failed (0): no speech')
  await expect(hear('console.error("broken"); process.exit(2)')).rejects.toThrow('failed (2): broken')
  await expect(hear('')).rejects.toThrow('failed (0): no result')

  const stop = new AbortController()
  const endless = programOf(`${say({ progress: 0 })}; setInterval(() => {}, 1000)`)
  // Cancelling from the progress callback makes sure that the program is already running.
  const stopped = recognize(endless, '/a.wav', stop.signal, ignore, () => stop.abort())
  await expect(stopped).rejects.toThrow('cancelled')
})

test('the speech program of Linux puts the words of every piece in their place', async () => {
  const program = join(newDir(), 'linuxSpeech.js')
  const entry = fileURLToPath(new URL('./linuxSpeech.ts', import.meta.url))
  await build({ entryPoints: [entry], outfile: program, bundle: true, platform: 'node', format: 'esm' })
  writeFileSync(join(program, '..', 'package.json'), '{"type":"module"}')
  const binDir = newDir()
  const spoken = [
    "i'm here",
    '<s> 0.1 0.2 1.0',
    "i'm(2) 0.500 0.700 0.9",
    '<sil> 0.8 0.9 1.0',
    'here 1.000 1.250 0.2',
    'in 4.000 4.500 1.0', // a beat of the music
    'op 5.000 9.000 1.0', // a sentence that it could not follow
  ]
  const listing = join(binDir, 'listing')
  writeFileSync(listing, spoken.join('\n'))
  // Prints the same listing for each piece, whatever it is given. Being first in PATH, it is found
  // before an installed one.
  writeFileSync(join(binDir, 'pocketsphinx_continuous'), `#!/bin/sh\ncat '${listing}'\n`, { mode: 0o755 })
  vi.stubEnv('PATH', `${binDir}:${process.env.PATH}`)

  const wav = join(newDir(), 'audio.wav')
  // 26 s of silence are cut at 15.025 s into two pieces, so each word is expected twice, the first
  // of them again at 0.5 + 15.025 = 15.525.
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'anullsrc=r=16000:cl=mono:d=26', wav])
  const told: number[] = []
  const { signal } = new AbortController()
  const heard = await recognize(program, wav, signal, ignore, fraction => told.push(fraction))
  expect(heard).toEqual({
    words: [
      { w: "I'm", s: 0.5, e: 0.7 },
      { w: 'here', s: 1, e: 1.25 },
      { w: "I'm", s: 15.525, e: 15.725 },
      { w: 'here', s: 16.025, e: 16.275 },
    ],
    locale: 'en-US',
  })
  expect(told).toEqual([0.5, 1])

  // Another language: English words that nobody said.
  writeFileSync(listing, spoken.join('\n').replace(' 0.9', ' 0.3'))
  // Only the first 0.9 was replaced, the score of i'm(2). With it at 0.3, "here" has to go too, in
  // both pieces.
  expect(await recognize(program, wav, signal, ignore, ignore)).toEqual({ words: [], locale: 'en-US' })
  vi.unstubAllEnvs()
  expect(readdirSync(join(wav, '..'))).toEqual(['audio.wav'])
})

const NAME = 'sherpa-onnx-nemo-parakeet-tdt-0.6b-v3-int8'
const FILES = ['encoder.int8.onnx', 'decoder.int8.onnx', 'joiner.int8.onnx', 'tokens.txt']

function archiveOf(files: string[]): string {
  const parent = newDir()
  mkdirSync(join(parent, NAME))
  for (const name of files) writeFileSync(join(parent, NAME, name), name)
  execFileSync('tar', ['-cjf', join(parent, 'model.tar.bz2'), '-C', parent, NAME])
  return join(parent, 'model.tar.bz2')
}

async function modelFrom(answer: RequestListener, stallMs?: number) {
  // Port 0 lets the system choose a free one, which is known once the server listens.
  const server = createServer(answer).listen(0, '127.0.0.1')
  servers.push(server)
  await new Promise(resolve => server.once('listening', resolve))
  const archiveUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/model`
  const userDataDir = newDir()
  return { userDataDir, ...createSpeechModel({ userDataDir, homeDir: newDir(), archiveUrl, stallMs }) }
}

test('the model is fetched once for everybody', async () => {
  const archive = readFileSync(archiveOf(FILES))
  let asked = 0
  const { ensureModel, modelReady, userDataDir } = await modelFrom((_request, response) => {
    asked++
    response.end(archive)
  })
  expect(modelReady()).toBe(null)
  const told: number[][] = [[], []]
  const model = join(userDataDir, 'models', NAME)
  // Both calls are made before either is awaited. One request must serve both, and the progress of
  // each caller must end at 1.
  const both = told.map(list => ensureModel(fraction => list.push(fraction)))
  expect(await Promise.all(both)).toEqual([model, model])
  expect([asked, ...told.map(list => list.at(-1))]).toEqual([1, 1, 1])
  expect(modelReady()).toBe(model)
  expect(existsSync(join(userDataDir, 'models', 'extracting'))).toBe(false)
})

test('a failed download says why, and the next one starts afresh', async () => {
  const half = readFileSync(archiveOf(FILES.slice(1)))
  // One answer for each attempt, in this order. The last archive unpacks but lacks the encoder,
  // the first of the four names.
  const answers: RequestListener[] = [
    (_request, response) => response.writeHead(404).end(),
    (_request, response) => response.end('no archive'),
    (_request, response) => response.end(half),
  ]
  const { ensureModel, userDataDir } = await modelFrom((request, response) =>
    answers.shift()!(request, response),
  )
  await expect(ensureModel(ignore)).rejects.toThrow('model download failed (404)')
  await expect(ensureModel(ignore)).rejects.toThrow('unpacking the model failed (2)')
  expect(readdirSync(join(userDataDir, 'models'))).toEqual([])
  await expect(ensureModel(ignore)).rejects.toThrow('the model download is incomplete')
  // Sends one byte and never ends the response, so the limit of 50 ms has to break it off.
  const stalled = await modelFrom((_request, response) => response.write('x'), 50)
  await expect(stalled.ensureModel(ignore)).rejects.toThrow('stands still')
})
