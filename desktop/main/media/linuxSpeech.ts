// Linux brings no speech recognition of its own. This program gives PocketSphinx, which does English, the form of the
// Mac's: it takes a WAV file and writes one JSON object a line.

import { execFile } from 'node:child_process'
import { closeSync, fstatSync, openSync, readSync, rmSync, writeFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { promisify } from 'node:util'
import { messageOf } from '../../../shared/narrow'
import { slots } from '../base/turns'
import type { Word } from './captionLines'
import { cutPoints, SAMPLE_RATE } from './speechAudio'

/** Of speech in another language, or under loud music, it makes English words that nobody said, and is less sure of them. */
const LEAST_SURE = 0.48

/** Where it cannot follow, it stretches one short word over a whole sentence. */
const LONGEST_WORD_SECONDS = 2

/** Nobody says one of these alone: it is a beat of the music. */
const SMALL_WORD = /^(?:a|ah|all|an|and|are|at|for|in|it|of|on|or|the|to|were|you)$/
const ALONE_SECONDS = 1

const PROCESSES = Math.min(8, availableParallelism())

type HeardWord = Word & { sure: number }

const tell = (line: object) => process.stdout.write(`${JSON.stringify(line)}\n`)

async function recogniseWav(wavFile: string) {
  const file = openSync(wavFile, 'r')
  const dataStart = startOfSamples(file)
  const read = (start: number, count: number) => {
    const samples = new Int16Array(count)
    readSync(file, samples, 0, count * 2, dataStart + start * 2)
    return samples
  }
  const cuts = cutPoints(Math.floor((fstatSync(file).size - dataStart) / 2), read)
  const inSlot = slots(PROCESSES)
  let done = 0
  const pieces = cuts.slice(1).map((end, piece) =>
    inSlot(async () => {
      const start = cuts[piece]!
      const words = await wordsOf(`${wavFile}.${piece}.raw`, read(start, end - start))
      tell({ progress: ++done / (cuts.length - 1) })
      return words.map(word => ({
        ...word,
        s: word.s + start / SAMPLE_RATE,
        e: word.e + start / SAMPLE_RATE,
      }))
    }),
  )
  const heard = (await Promise.all(pieces)).flat().filter(isSaid)
  const words = isUnderstood(heard) ? heard.map(({ w, s, e }) => ({ w, s, e })) : []
  tell({ words, locale: 'en-US' })
  closeSync(file)
}

function isSaid({ w, s, e }: HeardWord, index: number, all: HeardWord[]): boolean {
  const { e: before = Number.NEGATIVE_INFINITY } = all[index - 1] ?? {}
  const { s: after = Number.POSITIVE_INFINITY } = all[index + 1] ?? {}
  return !SMALL_WORD.test(w) || s - before < ALONE_SECONDS || after - e < ALONE_SECONDS
}

function isUnderstood(words: HeardWord[]): boolean {
  const sure = words.map(word => word.sure).sort((a, b) => a - b)
  return (sure[Math.floor(sure.length / 2)] ?? 0) >= LEAST_SURE
}

function startOfSamples(file: number): number {
  const head = Buffer.alloc(4096)
  readSync(file, head, 0, head.length, 0)
  const data = head.indexOf('data')
  if (data === -1) throw new Error('not a WAV file')
  return data + 8
}

async function wordsOf(rawFile: string, samples: Int16Array): Promise<HeardWord[]> {
  try {
    writeFileSync(rawFile, samples)
    const args = ['-infile', rawFile, '-time', 'yes', '-logfn', '/dev/null']
    const { stdout } = await promisify(execFile)('pocketsphinx_continuous', args, {
      maxBuffer: 64 * 1024 * 1024,
    })
    return stdout.split('\n').flatMap(wordOf)
  } finally {
    rmSync(rawFile, { force: true })
  }
}

// "and(2) 2.760 2.880 0.479992", where the number tells the way it was pronounced; "<sil>" and "[NOISE]" are no words.
function wordOf(line: string): HeardWord[] {
  const [, word, start, end, sure] =
    /^([^\s<[+][^\s(]*)(?:\(\d+\))? ([\d.]+) ([\d.]+) ([\d.]+)$/.exec(line) ?? []
  if (!word || Number(end) - Number(start) > LONGEST_WORD_SECONDS) return []
  return [{ w: word.replace(/^i(?=$|')/, 'I'), s: Number(start), e: Number(end), sure: Number(sure) }]
}

recogniseWav(process.argv[2] ?? '').catch(error => {
  tell({ error: messageOf(error) })
  process.exitCode = 1
})
