// What tests and curious developers may switch on: slow, silent, refused or cut answers for chosen paths.

import { setTimeout as wait } from 'node:timers/promises'
import { asString, isNumber, isRecord, type JsonRecord } from '../shared/narrow'

export type Fault = {
  /** "POST /api/projects/*\/segments": a star stands for one part of the path, a last "**" for all that follow. */
  match: string
  /** How many requests it meets; without it, all until the faults are cleared. */
  times?: number
  delayMs?: number
  /** Never answers. */
  silent?: boolean
  status?: number
  code?: string
  /** The whole answer, in place of a refusal made of `code`. */
  body?: JsonRecord
  /** Ends the connection after so many bytes of a file. */
  cutAfterBytes?: number
}

type Met = { kind: 'answer'; status: number; body: unknown } | { kind: 'pass'; cutAfterBytes?: number }

export type Faults = ReturnType<typeof createFaults>

export function createFaults() {
  let faults: Fault[] = []
  const calls: { at: number; method: string; path: string }[] = []

  return {
    add(raw: unknown) {
      if (!isRecord(raw) || !asString(raw.match).includes(' /')) return false
      faults.push({ ...raw, match: asString(raw.match) })
      return true
    },
    clear() {
      faults = []
      calls.length = 0
    },
    /** The latest requests, oldest first, so that a test can tell what was sent and how often. */
    calls: () => calls,

    async meet(method: string, path: string, gone: AbortSignal): Promise<Met | undefined> {
      if (path.startsWith('/control')) return undefined
      calls.push({ at: Date.now(), method, path })
      if (calls.length > 2000) calls.splice(0, 1000)
      const fault = faults.find(one => fits(one.match, `${method} ${path}`))
      if (!fault) return undefined
      if (isNumber(fault.times) && --fault.times <= 0) faults = faults.filter(one => one !== fault)
      if (fault.delayMs) await wait(fault.delayMs, undefined, { signal: gone })
      if (fault.silent) await new Promise((_, reject) => gone.addEventListener('abort', reject))
      if (!fault.status) return { kind: 'pass', cutAfterBytes: fault.cutAfterBytes }
      const body = fault.body ?? { code: fault.code ?? 'fault', error: '这是测试时打开的故障。' }
      return { kind: 'answer', status: fault.status, body }
    },
  }
}

export function fits(match: string, request: string): boolean {
  const wanted = match.split('/')
  const parts = request.split('/')
  const open = wanted.at(-1) === '**'
  if (open ? parts.length < wanted.length : parts.length !== wanted.length) return false
  return wanted.every((part, index) => part === '*' || part === '**' || part === parts[index])
}
