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

const PROCESSES = Math.min(8, availableParallelism())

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
      return words.map(({ w, s, e }) => ({ w, s: s + start / SAMPLE_RATE, e: e + start / SAMPLE_RATE }))
    }),
  )
  tell({ words: (await Promise.all(pieces)).flat(), locale: 'en-US' })
  closeSync(file)
}

function startOfSamples(file: number): number {
  const head = Buffer.alloc(4096)
  readSync(file, head, 0, head.length, 0)
  const data = head.indexOf('data')
  if (data === -1) throw new Error('not a WAV file')
  return data + 8
}

async function wordsOf(rawFile: string, samples: Int16Array): Promise<Word[]> {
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
function wordOf(line: string): Word[] {
  const [, word, start, end] = /^([^\s<[+][^\s(]*)(?:\(\d+\))? ([\d.]+) ([\d.]+) [\d.]+$/.exec(line) ?? []
  if (!word) return []
  return [{ w: word.replace(/^i(?=$|')/, 'I'), s: Number(start), e: Number(end) }]
}

recogniseWav(process.argv[2] ?? '').catch(error => {
  tell({ error: messageOf(error) })
  process.exitCode = 1
})
