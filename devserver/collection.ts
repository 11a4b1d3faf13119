// The shared collection of effects ("Explore"). An admin's upload becomes visible only when it is published, whole:
// until then members keep seeing and downloading what was there before.

import { renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { EFFECT_ID } from '../shared/effectFormat'
import { asList, asString, isNumber, isRecord, type JsonRecord } from '../shared/narrow'
import type { Preview } from '../shared/server/collection'
import { openRecords, type Rising } from './files'
import { badRequest, notFound, Refusal } from './refusal'
import { type Call, fileAnswer, type Routes } from './routes'

/**
 * The record of one uploaded pack. The bytes lie in the folder that dirOf gives for its state, and
 * both move from draft to shown together.
 */
type Pack = {
  path: string
  hash: string
  size: number
  sha256: string
  previews: Preview[]
  coverType: string | null
  /** As the uploading application described it. */
  about: JsonRecord
}

/**
 * Both packs can exist at once: members are served `shown` while an admin fills `draft`.
 */
export type SharedEffect = { id: string; createdAt: number; group: string; shown?: Pack; draft?: Pack }

export type Collection = ReturnType<typeof createCollection>

const packName = 'pack.tgz'
/**
 * Only these keys and the ones in `words` are copied from the uploader's description into what
 * members receive; anything else in it stays in the record.
 */
const described = [
  'summary',
  'still',
  'effects',
  'cues',
  'width',
  'height',
  'player',
  'section',
  'kind',
  'formerly',
]
const words = ['keywords', 'description', 'tags', 'holds', 'i18n']

export function createCollection({ dataDir, rising }: { dataDir: string; rising: Rising }) {
  const effects = openRecords<SharedEffect>(join(dataDir, 'effects'))
  const dirOf = (id: string, state: 'shown' | 'draft') => join(dataDir, 'effect-files', id, state)

  function shown({ params }: Pick<Call, 'params'>): SharedEffect & { shown: Pack } {
    const effect = effects.get(params.id!)
    if (!effect?.shown) throw notFound('没有这个特效。')
    return effect as SharedEffect & { shown: Pack }
  }

  // Previews, cover and publishing all go through here, so the pack itself has to be uploaded
  // first.
  function draftOf({ params }: Call): SharedEffect & { draft: Pack } {
    const effect = effects.get(params.id!)
    if (!effect?.draft) throw notFound('请先上传特效。')
    return effect as SharedEffect & { draft: Pack }
  }

  // "Titles/Glow" gives "Glow". Without a slash, lastIndexOf answers -1 and the whole path is the
  // name.
  const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)

  // The group goes in front only of a path that has no folder: "Glow" in the group "Titles" is
  // listed as "Titles/Glow", while "Intro/Glow" stays. A described key is copied when it is
  // present, even if its value is null or false.
  const entryOf = ({ id, createdAt, group, shown: pack }: SharedEffect & { shown: Pack }) => ({
    id,
    name: nameOf(pack.path),
    path: group && !pack.path.includes('/') ? `${group}/${pack.path}` : pack.path,
    group,
    ...Object.fromEntries(
      [...described, ...words].flatMap(key => (key in pack.about ? [[key, pack.about[key]]] : [])),
    ),
    size: pack.size,
    sha256: pack.sha256,
    hash: pack.hash,
    cover: pack.coverType !== null,
    previews: pack.previews,
    createdAt,
  })

  // The id is checked against EFFECT_ID before it becomes the name of a folder. The record is
  // written after the body has arrived, so an upload that fails leaves the record as it was.
  async function receivePack(call: Call) {
    const id = call.params.id!
    const about = metaIn(call.headers['x-effect-meta'])
    const path = asString(about.path)
    if (!EFFECT_ID.test(id) || !path || !asString(about.hash)) throw badRequest()
    // Only published paths count as taken; two drafts may have the same one.
    const taken = effects.all().some(other => other.id !== id && other.shown?.path === path)
    if (taken) throw new Refusal(409, 'name-taken', '已经有同名的特效了。')
    const { sizeBytes, sha256 } = await call.bodyTo(join(dirOf(id, 'draft'), packName))
    // Read after the upload, so that a group set in the meantime is not overwritten. The group in
    // the description counts only for a new effect.
    const effect = effects.get(id) ?? { id, createdAt: rising(), group: asString(about.group) }
    // A new pack starts without previews and cover, so these have to be sent again after it.
    const draft = {
      path,
      hash: asString(about.hash),
      size: sizeBytes,
      sha256,
      previews: [],
      coverType: null,
      about,
    }
    effects.put({ ...effect, draft })
    return { created: !effect.shown }
  }

  const routes: Routes = {
    member: {
      'GET /api/effects': () => ({ effects: published().map(entryOf) }),
      'GET /api/effects/:id/pack': call => {
        const { id } = shown(call)
        return fileAnswer(join(dirOf(id, 'shown'), packName), 'application/gzip')
      },
      'GET /api/effects/:id/cover': call => {
        const { id, shown: pack } = shown(call)
        if (!pack.coverType) throw notFound()
        return fileAnswer(join(dirOf(id, 'shown'), 'cover'), pack.coverType)
      },
      'GET /api/effects/:id/previews/:index': call => {
        const { id } = shown(call)
        // Going through Number keeps the text of the address out of the file path; what is not a
        // number just names a file "preview-NaN".
        return fileAnswer(join(dirOf(id, 'shown'), `preview-${Number(call.params.index)}`), 'video/webm')
      },
    },
    admin: {
      'PUT /api/effects/:id/pack': receivePack,
      'PUT /api/effects/:id/previews': async call => {
        const effect = draftOf(call)
        const body = await call.json()
        // Replaces the whole list. Entries that are not records are dropped first, and the uploads
        // below count by the list that remains.
        effect.draft.previews = asList(body.previews).filter(isRecord).map(previewOf)
        effects.put(effect)
      },
      'PUT /api/effects/:id/previews/:index': async call => {
        const { id, draft } = draftOf(call)
        const index = Number(call.params.index)
        // The list of previews has to be there before their files: an index beyond it is not
        // found.
        if (!draft.previews[index]) throw notFound()
        await call.bodyTo(join(dirOf(id, 'draft'), `preview-${index}`))
      },
      'PUT /api/effects/:id/cover': async call => {
        const effect = draftOf(call)
        const type = asString(call.headers['content-type'])
        if (type !== 'image/png' && type !== 'video/webm') throw badRequest()
        // The type is recorded after the file is stored, as entryOf tells members there is a cover
        // as soon as a type is set.
        await call.bodyTo(join(dirOf(effect.id, 'draft'), 'cover'))
        effect.draft.coverType = type
        effects.put(effect)
      },
      'POST /api/effects/:id/publish': call => {
        // Taking `draft` out of the record here is what ends the draft once the rest is stored.
        const { draft, ...effect } = draftOf(call)
        const [from, to] = [dirOf(effect.id, 'draft'), dirOf(effect.id, 'shown')]
        // A folder cannot be renamed onto one that has files in it, so the old one goes first.
        // Nothing here awaits, so no other request is handled between the removal and the rename.
        rmSync(to, { recursive: true, force: true })
        renameSync(from, to)
        effects.put({ ...effect, shown: draft })
      },
    },
  }

  const published = () => effects.all().filter((one): one is SharedEffect & { shown: Pack } => !!one.shown)

  return {
    routes,
    published,
    nameOf,
    /** Where the collection shows an effect: "Titles", say. */
    setGroup(id: string, group: string) {
      const effect = effects.get(id)
      if (effect) effects.put({ ...effect, group })
      return effect !== undefined
    },
  }
}

/**
 * An unreadable header gives an empty record instead of an error; receivePack then finds no path
 * in it and refuses the upload.
 */
function metaIn(header: unknown): JsonRecord {
  try {
    const meta = JSON.parse(Buffer.from(asString(header), 'base64url').toString('utf8'))
    return isRecord(meta) ? meta : {}
  } catch {
    return {}
  }
}

/**
 * Missing or mistyped numbers become 0, and `clip` needs a real true, not a text or a 1.
 */
const previewOf = (raw: JsonRecord): Preview => ({
  class: asString(raw.class),
  name: asString(raw.name),
  count: isNumber(raw.count) ? raw.count : 0,
  width: isNumber(raw.width) ? raw.width : 0,
  height: isNumber(raw.height) ? raw.height : 0,
  clip: raw.clip === true,
})
