// Has the AI on this computer describe effects that nobody has described yet, or that changed since. The server knows
// how to ask; the AI looks at the effect's own files.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type Cue, infoOf, stillFile } from '../../../../shared/effectFormat'
import { asList, asString, isNumber, isRecord } from '../../../../shared/narrow'
import { holdsOf } from '../../../../shared/vocabulary'
import type { NamesLanguage } from '../../../bridge/account'
import type { EffectView } from '../../../bridge/effects'
import { report } from '../../base/report'
import type { CallServer } from '../../base/serverCall'
import { slots } from '../../base/turns'
import { writeDescription } from './descriptions'
import { PLAYER_PAGE, readMeta } from './effectFiles'
import { canvasOf, cuesOf, type EffectTexts, templateOf, typesOf } from './effectTexts'
import { writeInfo } from './folderActions'
import type { FolderLook } from './folderLook'
import type { Effect } from './scanEffects'
import { describeKey } from './sourceHash'

/** What the AI is asked about the files of a folder. It can read them, and do nothing else. */
export type Question = { folder: string; title: string; prompt: string; model: string; effort: string }
export type DescribingAi = {
  isOn: () => boolean
  /** Null without an answer. */
  ask: (question: Question) => Promise<string | null>
}

const DESCRIBE_AT_ONCE = 3
const DESCRIBE_RETRY_MS = 10 * 60_000
const MAX_TEXTS = 60

export function createDescribing(deps: {
  ai: DescribingAi | undefined
  callServer: CallServer
  readTexts: (folder: string) => EffectTexts
  find: (id: string) => Effect | null
  /** Whether the effect's pictures show what it looks like now. */
  isDrawn: (effect: Effect, look: FolderLook) => boolean
  language: () => NamesLanguage
}) {
  const { ai } = deps
  /** For which sources each folder was last described or tried, and when. */
  const tried = new Map<string, { key: string; atMs: number }>()
  const inSlot = slots(DESCRIBE_AT_ONCE)

  function scheduleDescribe(effect: Effect, { unsaved }: EffectView, look: FolderLook) {
    const { dir, info, unfinished } = effect
    if (effect.legacy || effect.problems.length > 0) return
    const hasKeywords = (info.keywords ?? []).length > 0
    if (info.describedBy === 'ai' && hasKeywords && !info.describedFrom) {
      // From a version that did not note it: counts as made from what is there now.
      noteSources(dir, describeKey(dir, look.walk))
      return
    }
    if (!ai?.isOn() || unfinished || unsaved || info.describedBy === 'member') return
    const key = describeKey(dir, look.walk)
    if (hasKeywords && info.describedFrom === key) return
    // It is looked at as much as read. The pictures are followed by another listing.
    if (existsSync(join(dir, PLAYER_PAGE)) && !deps.isDrawn(effect, look)) return
    const last = tried.get(dir)
    if (last?.key === key && Date.now() - last.atMs < DESCRIBE_RETRY_MS) return
    tried.set(dir, { key, atMs: Date.now() })
    inSlot(() => describe(effect, ai)).catch(error => report('Having an effect described', error))
  }

  async function describe({ id, dir, name, group }: Effect, ai: DescribingAi) {
    if (!existsSync(dir)) return
    // Of now: what changes during the run is described again.
    const madeFrom = describeKey(dir)
    const { status, json } = await deps.callServer('POST', '/api/effects/describe-prompt', {
      name,
      group,
      ...factsOf(dir, deps.readTexts(dir)),
      names: deps.language(),
      keywords: 1,
    })
    const prompt = asString(json.prompt)
    if (status !== 200 || !prompt || !json.keywords) return
    const question = { folder: dir, title: name, prompt }
    const answer = await ai.ask({ ...question, model: asString(json.model), effort: asString(json.effort) })
    const now = deps.find(id)
    const before = infoOf(now && readMeta(now.dir))
    if (answer && now && before.describedBy !== 'member')
      writeDescription(now.dir, answer, { madeFrom, before })
  }

  return { scheduleDescribe }
}

function noteSources(dir: string, describedFrom: string) {
  try {
    writeInfo(dir, { describedFrom })
  } catch (error) {
    report('Noting what an effect was described from', error) // the next listing tries again
  }
}

/** What the server needs to know of the effect to ask well. */
function factsOf(dir: string, texts: EffectTexts) {
  const [type] = typesOf(texts)
  const cls = asString(type?.class)
  const cues = cuesOf(texts).filter(cue => !cls || cue.class === cls)
  const { width, height } = canvasOf(texts, type)
  const image = cls && `preview/${stillFile(cls)}`
  return {
    type: asString(type?.name),
    summary: asString(templateOf(texts).summary),
    texts: cues.flatMap(textsOf).slice(0, MAX_TEXTS),
    holds: holdsOf(cues),
    canvas: isNumber(width) && isNumber(height) ? { width, height } : null,
    image: image && existsSync(join(dir, image)) ? image : '',
  }
}

function textsOf(cue: Cue): string[] {
  const words = asList(cue.words).map(word => String(Array.isArray(word) ? word[0] : word))
  const lines = asList(cue.lines).map(line => (isRecord(line) ? String(line.text ?? '') : asString(line)))
  const others = ['name', 'title', 'counter', 'ring'].map(field => cue[field])
  const shown = others.filter(value => typeof value === 'string' || typeof value === 'number')
  return [words.join(' '), lines.join(' / '), ...shown.map(String)].filter(Boolean)
}
