import { asList, asString, isNumber, isRecord } from '../../../../shared/narrow'
import { holdsOf, standardOf } from '../../../../shared/vocabulary'
import type { EffectStill, EffectView } from '../../../bridge/effects'
import { statsOf } from '../../base/statsOf'
import type { BuildNeed, Builds } from './builds'
import { LIVE_SOURCE } from './effectFiles'
import { canvasOf, type EffectTexts, rawCuesOf, templateOf, typesOf } from './effectTexts'
import { bornAtMs, type FolderLook, lookAt, markOf } from './folderLook'
import type { Effect } from './scanEffects'
import { filmsRead, isChanged } from './sourceHash'

/** What the page shows of an effect. */
export function createEffectViews(deps: {
  readTexts: (folder: string) => EffectTexts
  builds: Pick<Builds, 'buildNeeded' | 'buildStateOf'>
  stillsOf: (effect: Effect) => EffectStill[]
  /** The folder of a project on this computer. */
  folderOf: (projectId: string) => string | null
  /** More is known of the effect than in its last view. */
  onRead: (effect: Effect) => void
}) {
  /** An effect whose films are still to be read counts as unchanged until then. */
  function isKnownAsChanged(effect: Effect, { walk }: FolderLook): boolean {
    const reading = effect.base === null ? null : filmsRead(effect.dir, walk)
    void reading?.then(() => deps.onRead(effect))
    return !reading && isChanged(effect, walk)
  }

  return function viewOf(
    effect: Effect,
    look: FolderLook = lookAt(effect.dir),
    need: BuildNeed | null = deps.builds.buildNeeded(effect, look),
  ): EffectView {
    const { dir, info, origin } = effect
    const texts = deps.readTexts(dir)
    const template = templateOf(texts)
    const [type] = typesOf(texts)
    const cls = asString(type?.class)
    const cues = rawCuesOf(texts)
    const { width, height } = canvasOf(texts, type)
    return {
      id: effect.id,
      name: effect.name,
      group: effect.group,
      cls,
      typeName: asString(type?.name),
      keywords: info.keywords ?? [],
      description: info.description ?? '',
      tags: info.tags ?? [],
      holds: holdsOf(cls ? cues.filter(cue => isRecord(cue) && cue.class === cls) : cues),
      kind: info.kind ?? '',
      section: info.section ?? '',
      i18n: info.i18n ?? {},
      formerly: info.formerly ?? [],
      folder: dir,
      origin,
      unfinished: effect.unfinished,
      // Nobody is left to ask about an effect whose project is gone: it is the member's.
      unsaved: effect.unsaved && origin.kind === 'made' && deps.folderOf(origin.project) !== null,
      changed: isKnownAsChanged(effect, look),
      source: look.walk.files.has(LIVE_SOURCE),
      summary: asString(template.summary),
      still: template.still === true,
      effects: asList(template.effects).length,
      ...(isNumber(width) && isNumber(height) && { canvas: { width, height } }),
      cues: cues.length,
      version: markOf(look.player),
      stamp: [look.template, look.content, look.meta].map(markOf).join('-'),
      problems: [...effect.problems, ...texts.problems],
      build: deps.builds.buildStateOf(effect, need),
      stills: deps.stillsOf(effect),
      // The folder's own birth: its records are replaced with every change.
      createdAt: bornAtMs(statsOf(dir)),
      legacy: effect.legacy,
    }
  }
}

/** By what an effect is found, as the server keeps it. */
export const saidOf = ({ keywords, description, tags, holds }: EffectView) =>
  keywords.length > 0
    ? { keywords, tags: standardOf(keywords).slice(0, 12), holds }
    : { description, tags, holds }

/** What the server learns of the member's own effects, so that it can choose among them. */
export function listEntry(view: EffectView, look: FolderLook) {
  const files = [look.meta, look.template, look.content, look.player]
  return {
    id: view.id,
    cls: view.cls,
    name: view.name,
    group: view.group,
    type: view.typeName,
    ...saidOf(view),
    kind: view.kind,
    formerly: view.formerly,
    still: view.still,
    ...view.canvas,
    origin: view.origin.kind,
    ...(view.origin.kind === 'made' && { project: view.origin.project }),
    changed: view.changed,
    ...(view.createdAt > 0 && { createdAt: view.createdAt }),
    updatedAt: Math.floor(Math.max(...files.map(stats => stats?.mtimeMs ?? 0))),
  }
}
