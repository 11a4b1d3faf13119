// What only the operating system recognises in pictures: texts, and the subjects that stand in front. Where it cannot,
// or fails, nothing was found, and the work goes on without.

import { execFile } from 'node:child_process'
import { asString, isNumber, isRecord } from '../../../shared/narrow'
import { SYSTEM, type System, windowsPowershell } from '../../../shared/node/platform'
import { MAC_SUBJECTS, MAC_TEXT, WINDOWS_TEXT } from './osScripts'

/** A line of text in a picture. Its box is in fractions of the picture, from the top left. */
export type OcrLine = { text: string; confidence: number; x: number; y: number; w: number; h: number }

export type Host = { program: string; args: string[]; input?: string; mostBytes: number }

const PATIENCE_MS = 120_000
const MiB = 1024 * 1024

/** The lines of each picture in their order, or null where no texts can be read. */
export async function recognize(files: string[], host = textHost(files)): Promise<OcrLine[][] | null> {
  const answer = files.length > 0 && host ? await askHost(host, files.length) : null
  return answer?.map(lines => (Array.isArray(lines) ? lines.filter(isLine) : [])) ?? null
}

/**
 * Writes a grey mask for each subject in front, as `<prefix>-<n>.png`. Answers the masks of each picture in their
 * order.
 */
export async function subjects(
  pictures: [file: string, prefix: string][],
  host = subjectHost(pictures),
): Promise<string[][]> {
  const answer = pictures.length > 0 && host ? await askHost(host, pictures.length) : null
  return pictures.map((_, index) => {
    const masks = answer?.[index]
    return Array.isArray(masks) ? masks.map(asString).filter(Boolean) : []
  })
}

const macHost = (script: string, args: string[], mostBytes: number): Host => ({
  program: '/usr/bin/osascript',
  args: ['-l', 'JavaScript', '-e', script, ...args],
  mostBytes,
})

export function textHost(files: string[], system: System = SYSTEM): Host | null {
  switch (system) {
    case 'mac':
      return macHost(MAC_TEXT, files, 64 * MiB)
    case 'windows': {
      const script = Buffer.from(WINDOWS_TEXT, 'utf16le').toString('base64')
      return {
        program: windowsPowershell(),
        args: ['-NoProfile', '-NonInteractive', '-EncodedCommand', script],
        input: asciiJson(files),
        mostBytes: 64 * MiB,
      }
    }
    case 'linux': {
      // Linux brings no reader along. Whoever develops on it may name a Node script that reads like the others.
      const script = process.env.LUMAQUILL_TEXT_READER
      return script ? { program: process.execPath, args: [script, ...files], mostBytes: 64 * MiB } : null
    }
  }
}

const subjectHost = (pictures: [string, string][], system: System = SYSTEM): Host | null =>
  system === 'mac' ? macHost(MAC_SUBJECTS, pictures.flat(), 16 * MiB) : null

const asciiJson = (value: unknown) =>
  JSON.stringify(value).replace(
    /[^\x20-\x7e]/g,
    character => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )

/** The host's list with one entry for each picture, or null for any other end. */
function askHost({ program, args, input = '', mostBytes }: Host, count: number): Promise<unknown[] | null> {
  return new Promise(resolve => {
    const options = {
      timeout: PATIENCE_MS,
      killSignal: 'SIGKILL',
      maxBuffer: mostBytes,
      windowsHide: true,
    } as const
    const child = execFile(program, args, options, (error, output) =>
      resolve(error ? null : listOf(output, count)),
    )
    child.stdin?.on('error', () => {}) // it ended without reading
    child.stdin?.end(input)
  })
}

function listOf(output: string, count: number): unknown[] | null {
  try {
    const answer: unknown = JSON.parse(output)
    return Array.isArray(answer) && answer.length === count ? answer : null
  } catch {
    return null
  }
}

const isLine = (line: unknown): line is OcrLine =>
  isRecord(line) &&
  typeof line.text === 'string' &&
  [line.confidence, line.x, line.y, line.w, line.h].every(isNumber)
