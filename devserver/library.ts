// The style library that Dabcast chooses from: plain looks that need no effect, and one entry for each effect of the
// shared collection.

import { ELEMENT_KINDS, type ElementKind, packEffectKind } from '../shared/effectFormat'
import { asList, asString } from '../shared/narrow'
import type { LibraryEntry, Look } from '../shared/server/styleLibrary'
import { canonical, standardOf } from '../shared/vocabulary'
import type { Collection } from './collection'
import type { Routes } from './routes'

const captionLook: Look = {
  kind: 'regular',
  color: '#FFFFFF',
  box: false,
  y: 0.82,
  size: 0.044,
  stroke: '#111111',
}
const wordLook: Look = {
  kind: 'flower',
  color: '#FFE14D',
  box: false,
  y: 0.4,
  size: 0.075,
  stroke: '#1A1A1A',
}

const plainSets: LibraryEntry[] = [
  {
    folder: 'plain-studio',
    title: 'Studio',
    set: 'Studio',
    classes: {
      caption: {
        kind: 'regular',
        title: 'Clean captions',
        tags: ['常规字幕', '简约', '底部', '口播'],
        look: captionLook,
      },
      keyword: { kind: 'flower', title: 'Key words', tags: ['关键词强调', '金句', '居中'], look: wordLook },
      number: {
        kind: 'flower',
        title: 'Big numbers',
        tags: ['数字', '金额数字', '数据对比', '促销'],
        formerly: ['plain-studio#money'],
        look: { ...wordLook, color: '#54E07A', size: 0.1 },
      },
    },
  },
  {
    folder: 'plain-street',
    title: 'Street',
    set: 'Street',
    classes: {
      caption: {
        kind: 'regular',
        title: 'Boxed captions',
        tags: ['常规字幕', '活泼', '抖音风', '底部'],
        look: { ...captionLook, box: true, boxColor: '#111111', y: 0.8, size: 0.04 },
      },
      question: {
        kind: 'flower',
        title: 'Questions',
        tags: ['提问', '访谈'],
        look: { ...wordLook, color: '#4DA3FF' },
      },
      call: {
        kind: 'other',
        title: 'Call to action',
        tags: ['号召行动', '结尾'],
        look: { ...wordLook, color: '#FF5FA2', y: 0.7 },
      },
    },
  },
  {
    // Kept for projects that link to it; what came from the web is no longer offered.
    folder: 'web:classic',
    title: 'Classic',
    classes: {
      caption: { kind: 'regular', title: 'Classic captions', tags: ['常规字幕'], look: captionLook },
    },
  },
]

export type Library = ReturnType<typeof createLibrary>

export function createLibrary(collection: Collection) {
  const entries = (): LibraryEntry[] => [
    ...collection.published().map(({ id, group, shown: pack }) => {
      const keywords = asList(pack.about.keywords).map(asString)
      const tags = standardOf(keywords.length > 0 ? keywords : asList(pack.about.tags).map(asString))
      const classes = pack.previews.map(({ class: cls, name, clip, width, height }, index) => {
        const kind = ELEMENT_KINDS.find(one => one === pack.about.kind) ?? packEffectKind(name)
        const effect = { pack: id, index, clip, hash: pack.hash, width, height }
        const formerly = asList(pack.about.formerly).map(old => `fx:${asString(old)}`)
        return [
          cls,
          { kind, title: name, note: asString(pack.about.summary), tags, keywords, formerly, effect },
        ]
      })
      const title = collection.nameOf(pack.path)
      return { folder: `fx:${id}`, title, ...(group && { set: group }), classes: Object.fromEntries(classes) }
    }),
    ...plainSets,
  ]

  const routes: Routes = { member: { 'GET /api/library': () => ({ projects: entries() }) } }
  return { routes, entries }
}

export type Choice = {
  element: string
  title: string
  kind: ElementKind
  tags: string[]
  hasEffect: boolean
  /** Of an effect: whether it was made for pictures that are wider than high. */
  isWide?: boolean
}
type Wanted = { kinds: ElementKind[]; needs: string[]; without?: string }

/**
 * The class that shares the most words with what is needed. One that moves wins over a plain look that fits as well,
 * unless it was made for pictures of the other shape and would stand small in the middle.
 */
export function bestChoice(choices: Choice[], wanted: Wanted, isWide: boolean): Choice | undefined {
  const needs = new Set(wanted.needs.map(canonical))
  let best: { choice: Choice; score: number } | undefined
  for (const choice of choices) {
    const tags = choice.tags.map(canonical)
    if (!wanted.kinds.includes(choice.kind) || (wanted.without && tags.includes(wanted.without))) continue
    const hits = new Set(tags.filter(tag => needs.has(tag))).size
    const fits = choice.isWide === undefined || choice.isWide === isWide
    const score = hits * 10 + (choice.hasEffect ? (fits ? 4 : -14) : 0)
    if (hits > 0 && (!best || score > best.score)) best = { choice, score }
  }
  return best?.choice
}
