// What the server is told about the effects on members' computers: which there are, and what agents changed in them.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { ELEMENT_KINDS, type ElementKind } from '../shared/effectFormat'
import { asList, asString, isRecord, type JsonRecord } from '../shared/narrow'
import { ALL, type Language } from '../shared/vocabulary'
import { openRecords } from './files'
import { badRequest, Refusal } from './refusal'
import type { Routes } from './routes'
import { languageOf } from './work'

/**
 * One record for each member, under the member's own id. The effects stay as they were sent and
 * are narrowed only when `of` reads them.
 */
type List = { id: string; effects: JsonRecord[] }

/**
 * `kind` is empty when the computer sent one that `ELEMENT_KINDS` does not have, so a reader must
 * expect ''.
 */
export type MemberEffect = { id: string; cls: string; name: string; kind: ElementKind | ''; tags: string[] }

export type MemberEffects = ReturnType<typeof createMemberEffects>

const maxVersionFiles = 600

export function createMemberEffects(dataDir: string) {
  const lists = openRecords<List>(join(dataDir, 'member-effects'))
  // The member is kept beside the version because `versionsOf` finds a member's versions by going
  // through all records.
  const versions = openRecords<{ id: string; member: string; version: JsonRecord }>(
    join(dataDir, 'effect-versions'),
  )
  // Files are named by their digest, so two versions that share a font share one file. The text
  // becomes part of a path: check it with `isDigest` before calling this, as both routes do.
  const fileOf = (sha256: string) => join(dataDir, 'effect-version-files', sha256)

  const routes: Routes = {
    member: {
      'PUT /api/me/effects': async call => {
        const { effects } = await call.json()
        if (!Array.isArray(effects)) throw badRequest()
        // Replaces the member's whole list, so an effect that is not sent again is gone and an
        // empty array leaves none. Entries that are not objects are dropped without a refusal.
        lists.put({ id: call.member.id, effects: effects.filter(isRecord) })
      },
      'POST /api/effects/describe-prompt': async call => {
        const about = await call.json()
        if (!asString(about.name)) throw badRequest()
        return { prompt: describePrompt(about, languageOf(about.names)), keywords: true, effort: 'low' }
      },
      'POST /api/effect-versions': async call => {
        const version = await call.json()
        const id = asString(version.id)
        const parts = [...asList(version.files), ...asList(version.fonts)].filter(isRecord)
        // A digest that occurs twice counts once: parts with digests a, a and b give two, for the
        // limit and for `missing` alike.
        const digests = [...new Set(parts.map(part => asString(part.sha256)))]
        // One malformed digest refuses the whole version, before anything is stored or looked up
        // on disk.
        if (!/^[\w-]{1,64}$/.test(id) || !digests.every(isDigest)) throw badRequest()
        if (digests.length > maxVersionFiles) throw new Refusal(413, 'too-big', '文件太多了。')
        versions.put({ id, member: call.member.id, version })
        // The record is stored before its files are there. The answer names the digests that have
        // no file yet, so that the sender need upload only those, one by one, through the route
        // below.
        return { missing: digests.filter(sha256 => !existsSync(fileOf(sha256))) }
      },
      'PUT /api/effect-versions/files/:sha256': async call => {
        const sha256 = call.params.sha256!
        if (!isDigest(sha256)) throw badRequest()
        await call.bodyTo(fileOf(sha256), sha256)
      },
    },
  }

  return {
    routes,
    versionsOf: (member: string) =>
      versions.all().flatMap(one => (one.member === member ? [one.version] : [])),
    /** The effects that the member's computer listed last. */
    of: (member: string): MemberEffect[] =>
      (lists.get(member)?.effects ?? []).map(effect => ({
        id: asString(effect.id),
        cls: asString(effect.cls),
        name: asString(effect.type) || asString(effect.name),
        kind: ELEMENT_KINDS.find(kind => kind === effect.kind) ?? '',
        tags: asList(effect.tags).map(asString),
      })),
  }
}

/**
 * Capitals are refused, so one content cannot end up under two file names.
 */
const isDigest = (text: string) => /^[0-9a-f]{64}$/.test(text)

/** Asks for an answer that the application can narrow to its vocabulary. */
function describePrompt(about: JsonRecord, names: Language): string {
  // A fact without a value leaves no line in the prompt; the two lists become '' when they are
  // empty and drop out the same way.
  const facts: [string, unknown][] = [
    ['Name', about.name],
    ['Group', about.group],
    ['Type', about.type],
    ['Summary', about.summary],
    ['Texts it shows', asList(about.texts).slice(0, 20).join(' | ')],
    ['What it holds', asList(about.holds).join(', ')],
  ]
  const picture = asString(about.image)
  const vocabulary = ALL.map(({ zh, en }) => `${zh} (${en})`).join(', ')
  // Blank lines part the paragraphs, while the facts are joined by single line breaks and so stay
  // one block.
  return [
    'Describe the animated text effect in this folder, so that people find it by keywords.',
    facts.flatMap(([name, value]) => (value ? [`${name}: ${value}`] : [])).join('\n'),
    picture
      ? `Look at ${picture} first; it shows the effect.`
      : 'There is no picture yet: read template.json.',
    'src/Effect.tsx shows how it moves.',
    `Choose 4 to 10 keywords, from these where one fits: ${vocabulary}.`,
    `The name shown to members is in ${names === 'zh' ? 'Chinese' : 'English'} first, at most four words.`,
    'Answer with one JSON object and nothing else:',
    '{"tags": ["标题", "弹跳"], "tagsEn": ["title", "bounce"], "names": {"zh": "…", "en": "…"}, "kind": "regular" | "flower" | "other"}',
    'kind: "regular" for running captions, "flower" for word art on single lines, "other" for everything else.',
  ].join('\n\n')
}
