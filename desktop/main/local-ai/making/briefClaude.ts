// What Claude Code is told about the effect that it is to make: the server's words, and what was measured.

import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { asString, isRecord } from '../../../../shared/narrow'
import type { Span } from '../../../../shared/server/finder'
import type { NamesLanguage } from '../../../bridge/account'
import { readJson } from '../../base/jsonFiles'
import { textsOf } from '../../base/pageArguments'
import type { CallServer } from '../../base/serverCall'
import { TEMPLATE } from '../../effects/library/effectFiles'
import { isWritten, type MakeFolder } from './makeFolder'
import type { WorkspaceScript } from './workspace'

export type Brief = { text: string; images: string[] }
/** For a new conversation, for going on with one, and before what the check found. */
export type MakeWords = { request: string; goOn: string; check: string }
export type ToMake = { folder: MakeFolder; video: string; title: string; spans: Span[] }

/** Measures the effect in its video. Null where that failed, or is not needed any more. */
export async function studyVideo(
  { folder, video, title, spans }: ToMake,
  runScript: WorkspaceScript,
  signal: AbortSignal,
): Promise<Brief | null> {
  if (isWritten(folder)) return null
  if (!existsSync(join(folder.dir, TEMPLATE))) {
    const { ok } = await runScript(['new', folder.name, '--video', video], signal)
    if (!ok) return null
  }
  const out = join(folder.dir, '.edit', 'study')
  const times = spans.map(({ from, to }) => `${from}-${to}`).join(',')
  const asked = ['brief', folder.name, '--out', out, '--title', title, ...(times ? ['--spans', times] : [])]
  const { ok } = await runScript(asked, signal)
  const brief = ok ? readJson(join(out, '资料.json')) : null
  if (!isRecord(brief) || typeof brief.text !== 'string' || !Array.isArray(brief.images)) return null
  return { text: brief.text, images: textsOf(brief.images).filter(existsSync) }
}

/** Null when the server does not know what to say. */
export async function askWords(
  call: CallServer,
  { folder, video, title, spans }: ToMake,
  more: { root: string; names: NamesLanguage; brief: boolean },
): Promise<MakeWords | null> {
  const about = {
    hub: folder.path,
    video: basename(video),
    title,
    spans,
    written: isWritten(folder),
    ...more,
  }
  const { status, json } = await call('POST', '/api/local-ai/make-words', about)
  const [request, goOn, check] = [json.request, json.goOn, json.check].map(asString)
  return status === 200 && request && goOn && check ? { request, goOn, check } : null
}
