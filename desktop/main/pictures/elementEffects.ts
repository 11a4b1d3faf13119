// The effects of a picture's elements. They belong to the project until the member keeps them: one that is made anew
// replaces the one before, and with its style an effect goes, too.

import { rm } from 'node:fs/promises'
import { linkedEffect } from '../../../shared/effectFormat'
import { asString } from '../../../shared/narrow'
import type { NamesLanguage } from '../../bridge/account'
import { CANCELLED, failureText, throwIfCancelled } from '../base/cancelling'
import { enOrZh } from '../base/pageArguments'
import { report } from '../base/report'
import type { Effects } from '../effects/createEffects'
import { readMeta, writeEffectMeta } from '../effects/library/effectFiles'
import { isChanged, sourceHash } from '../effects/library/sourceHash'
import type { Runner, RunnerAnswer } from '../jobs/exportQueue'
import { awaitStyle, dropStyles, linkStyle, readStyles } from '../projects/resultStyles'
import { type CutDeps, ensureCuts } from './cutElements'
import { buildElement, type ElementParts, elementLink, writeElement } from './elementEffect'
import { type LetterFont, measureLetters } from './letterFonts'

export type EffectDeps = CutDeps & {
  projects: {
    folderOf: (id: string) => string | null
    videoPathOf: (id: string) => string | null
    projectsRoot: () => string
    rootReady: () => boolean
  }
  effects: Pick<Effects, 'buildEffect' | 'drawEffect' | 'find' | 'removeGallery' | 'unsavedOf'>
  fonts: () => Promise<LetterFont[]>
}

const failed = (error: string): RunnerAnswer => ({ ok: false, error })

export function createElementEffects(deps: EffectDeps) {
  const { kit, store, projects, effects, fonts } = deps
  /** Effects under way, which their style does not name yet. All others without a style are left over, some by a crash. */
  const unlinked = new Set<string>()

  const leaving = new Map<string, Promise<boolean>>()

  /** True when the effect is in the library no more. Several makes may clear away the same one. */
  function trash(effect: string): Promise<boolean> {
    const known = leaving.get(effect)
    if (known) return known
    if (!effects.find(effect)) return Promise.resolve(true)
    const moving = effects.removeGallery(effect).finally(() => leaving.delete(effect))
    leaving.set(effect, moving)
    return moving
  }

  async function trashLeft(project: string, folder: string) {
    const unsaved = effects.unsavedOf(project)
    const linked = new Set(readStyles(folder).map(style => linkedEffect(style.effect)))
    for (const { id } of unsaved) if (!linked.has(id) && !unlinked.has(id)) await trash(id)
  }

  async function trashElements(project: string) {
    for (const { id } of effects.unsavedOf(project)) await trash(id)
  }

  /** Makes the effect and names it in its style. What fails leaves nothing. */
  async function makeLinked(
    project: string,
    folder: string,
    style: string,
    parts: ElementParts,
    names: NamesLanguage,
    signal?: AbortSignal,
  ): Promise<{ dir: string; effect: string }> {
    let [dir, effect] = ['', '']
    const begun = (madeIn: string, id: string) => {
      ;[dir, effect] = [madeIn, id]
      unlinked.add(id)
    }
    try {
      const places = { effects, projectsRoot: projects.projectsRoot, elementDir: store.dirOf }
      const made = await buildElement(places, { project, style }, parts, names, begun, signal)
      linkStyle(folder, style, elementLink(made.effect))
      return made
    } catch (error) {
      if (dir) await rm(dir, { recursive: true, force: true })
      throw error
    } finally {
      unlinked.delete(effect)
    }
  }

  /** The finder's result may still be on its way into the project's folder. */
  const makeElement: Runner = async ([project, style, language], context) => {
    const { signal, span, step, progress } = context
    const [id, styleId, names] = [asString(project), asString(style), enOrZh(language)]
    const folder = projects.folderOf(id)
    if (!folder || !projects.videoPathOf(id)) return failed('no-video')
    const found = await awaitStyle(folder, styleId, signal)
    const kept = store.read(id)
    const element = found && kept?.elements.find(each => each.title === asString(found.style.title))
    if (!kept || !element) return failed(signal.aborted ? CANCELLED : 'no-style')
    try {
      step('look')
      progress(0.1)
      await trashLeft(id, folder)
      const cuts = await store.inTurn(id, () => ensureCuts(deps, id, kept.elements), signal)
      if (!cuts) return failed('no-video')
      const cut = cuts.cuts[element.id]
      if (!cut) return failed('nothing-cut')
      throwIfCancelled(signal)

      step('write')
      progress(0.4)
      span.log(`${element.id} ${cut.width}x${cut.height} at ${cut.x},${cut.y}`)
      if (!projects.rootReady()) return failed('no-root')

      step('serve')
      progress(0.7)
      const letters = store.lettersOf(id, kept)?.[element.id] ?? null
      const parts = { element, cut: { ...cut, canvas: cuts.canvas }, letters }
      const made = await makeLinked(id, folder, styleId, parts, names, signal)
      await trashLeft(id, folder)
      context.made(made.effect, made.dir)
      return { ok: true, path: made.dir }
    } catch (error) {
      if (!signal.aborted) report('Making the effect of an element', error)
      return failed(failureText(error, signal))
    }
  }

  /** Answers the styles that went. One stays whose effect cannot be moved away. */
  async function deleteElements(project: string, styles: string[]): Promise<string[]> {
    const folder = projects.folderOf(project)
    if (!folder) return []
    const unsaved = new Set(effects.unsavedOf(project).map(({ id }) => id))
    const gone: string[] = []
    for (const { id, effect } of readStyles(folder)) {
      if (!styles.includes(id)) continue
      const linked = linkedEffect(effect)
      if (!linked || !unsaved.has(linked) || (await trash(linked))) gone.push(id)
    }
    dropStyles(folder, gone)
    return gone
  }

  /** The effect that shows an element, as long as nobody changed it since it was made. */
  function untouchedEffect(link: unknown) {
    const effect = effects.find(linkedEffect(link))
    return effect?.base && !isChanged(effect) ? effect : null
  }

  /** Gives an effect words that can be typed anew, when its element had none so far. */
  const wordElement = (project: string, styleId: string, names: NamesLanguage): Promise<boolean> =>
    store.inTurn(project, async () => {
      const folder = projects.folderOf(project)
      const kept = store.read(project)
      const style = folder && readStyles(folder).find(({ id }) => id === styleId)
      const element = style && kept?.elements.find(({ title }) => title === style.title)
      const effect = style && untouchedEffect(style.effect)
      if (!kept || !element || !effect) return false
      const cuts = await ensureCuts(deps, project, kept.elements)
      const cut = cuts?.cuts[element.id]
      if (!cuts || !cut) return false

      const dir = store.dirOf(project)
      const known = store.lettersOf(project, kept)?.[element.id]
      const letters =
        known ?? (await measureLetters(kit, await fonts(), { dir, elements: [element] }))[element.id]
      if (!letters) return false
      store.write(project, { ...kept, letters: { ...kept.letters, [element.id]: letters } })
      if (isChanged(effect)) return false // the member was quicker
      writeElement(dir, effect.dir, { element, cut: { ...cut, canvas: cuts.canvas }, letters }, names)
      return rebuilt(effect)
    })

  /** Builds what was written over an effect, and counts that as the way it was made. */
  async function rebuilt({ id, dir }: { id: string; dir: string }): Promise<boolean> {
    const { ok } = await effects.buildEffect(id)
    const meta = ok && readMeta(dir)
    if (meta) writeEffectMeta(dir, { ...meta, base: sourceHash(dir) })
    return ok
  }

  return {
    makeElement,
    makeLinked,
    trashElements,
    deleteElements,
    wordElement,
    untouchedEffect,
    rebuilt,
  }
}
export type ElementEffects = ReturnType<typeof createElementEffects>
