// Gives an effect of the tutorial a motion, as an agent would, and puts it back.

import { copyFileSync, cpSync, existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type EffectTemplate, linkedEffect } from '../../../shared/effectFormat'
import { HOWTO_MOVES, type HowtoMove } from '../../../shared/howto'
import { MOVING_EFFECT } from '../../../shared/layersSource'
import { readRecord } from '../../../shared/node/readEffectFile'
import { unfinished } from '../../../shared/node/wholeFile'
import type { NamesLanguage } from '../../bridge/account'
import { readJson, writeJson } from '../base/jsonFiles'
import { report } from '../base/report'
import type { Effects } from '../effects/createEffects'
import { CONTENT, TEMPLATE } from '../effects/library/effectFiles'
import type { ElementCuts } from '../kit/pictures/elementFolder'
import type { KeptElements } from '../pictures/keptElements'
import type { KnownStyle } from '../projects/resultStyles'

/**
 * The first cue of a moving effect ends here, whatever its end was before.
 */
const SECONDS = 4

/**
 * These numbers become the styles of the part 'motion', and their keys also become properties of
 * the template. A new key therefore needs a name in both languages of WORDS, and one in UNITS if
 * it has a unit.
 */
const MOTION = {
  rise: {
    delay: 0.4,
    damping: 13,
    stiffness: 70,
    'from-x': 0,
    'from-y': 640,
    'from-turn': 0,
    'from-size': 0.5,
  },
  roll: {
    delay: 0.3,
    damping: 14,
    stiffness: 45,
    'from-x': 520,
    'from-y': 0,
    'from-turn': 360,
    'from-size': 1,
  },
} satisfies Record<HowtoMove, Record<string, number>>

/**
 * Keys that are missing here, such as damping, get no unit field at all.
 */
const UNITS: Record<string, string> = { delay: 's', 'from-x': 'px', 'from-y': 'px', 'from-turn': '°' }

const WORDS: Record<NamesLanguage, Record<string, string>> = {
  en: {
    motion: 'Motion',
    delay: 'Wait',
    damping: 'How it settles',
    stiffness: 'How fast',
    'from-x': 'From, across',
    'from-y': 'From, down',
    'from-turn': 'From, turned',
    'from-size': 'From, size',
  },
  zh: {
    motion: '动作',
    delay: '等多久',
    damping: '收得多稳',
    stiffness: '多快',
    'from-x': '从横向哪里来',
    'from-y': '从纵向哪里来',
    'from-turn': '从几度转来',
    'from-size': '从多大来',
  },
}

/**
 * Everything that a move changes lies in these, so copying them out and back undoes it. Other
 * things in the effect's folder, such as live, are not touched.
 */
const PARTS = ['src', 'public', TEMPLATE, CONTENT]

type Deps = {
  workDir: string
  effects: Pick<Effects, 'find' | 'ensureBuilt'>
  styles: () => KnownStyle[]
}

/**
 * Whether a motion is on is kept on disk alone: the folder before-rise or before-roll in the work
 * folder holds the effect as it was, and exists only while that motion is on.
 */
export function createMoves({ workDir, effects, styles }: Deps) {
  const elementDir = join(workDir, 'elements')

  const build = async (dir: string) => {
    // Files that are put back are older than the page that was built of them.
    rmSync(join(dir, 'live', 'build.json'), { force: true })
    // A failed build is reported and answered with false, not thrown, so that move can still put
    // the effect back.
    const { ok, errors } = await effects.ensureBuilt(dir)
    if (!ok) report('Building a motion of the tutorial', new Error(errors.join('\n')))
    return ok
  }

  function copyParts(from: string, to: string) {
    for (const name of PARTS) {
      // Removed even if the source has no such part: a public folder that a move had to create is
      // gone again after putting back.
      rmSync(join(to, name), { recursive: true, force: true, maxRetries: 5 })
      if (existsSync(join(from, name))) cpSync(join(from, name), join(to, name), { recursive: true })
    }
  }

  /** Answers whether the effect is as it was asked to be, and can be played. */
  async function move(kind: HowtoMove, on: boolean, names: NamesLanguage): Promise<boolean> {
    const { moving, whole } = HOWTO_MOVES[kind]
    const kept = readJson(join(workDir, 'elements.json')) as KeptElements | null
    const cuts = (readJson(join(elementDir, 'cuts.json')) as ElementCuts | null)?.cuts
    const target = kept?.elements.find(element => (whole ? element.whole : element.id === moving))
    // The way from element to effect goes by title: the style that bears the element's title, or
    // its id if the title is empty, names the effect to change.
    const style = styles().find(({ title }) => title === (target?.title || target?.id))
    const dir = effects.find(linkedEffect(style?.effect))?.dir
    if (!kept || !cuts || !dir) return false

    const before = join(workDir, `before-${kind}`)
    // The copy is dropped before the build, so the motion counts as off even if that build fails.
    const putBack = () => {
      copyParts(before, dir)
      rmSync(before, { recursive: true, force: true })
      return build(dir)
    }
    // Turning off a motion that is not on answers false; turning on one that already is answers
    // true and builds nothing.
    if (!on) return existsSync(before) && putBack()
    if (existsSync(before)) return true

    const template = readRecord(dir, TEMPLATE) as (EffectTemplate & { words?: unknown }) | null
    const content = readRecord(dir, CONTENT) as { cues: { end: number }[] } | null
    // Both first entries are rewritten below. Checked before the copy is made, so that a refusal
    // leaves the effect as it was.
    if (!template?.effects?.[0] || !content?.cues?.[0]) return false
    // The layers are either all elements that are not part of another, or the moving one alone.
    // Elements without a cut drop out, but the index still counts them: of three with the second
    // uncut, the others are layer0 and layer2, unless one is 'moving'.
    const layers = kept.elements
      .filter(element => (whole ? !element.of : element.id === moving))
      .flatMap((element, index) => {
        const cut = cuts[element.id]
        return cut ? [{ element, cut, name: element.id === moving ? 'moving' : `layer${index}` }] : []
      })
    const copy = unfinished(before) // half of one must not replace the effect
    mkdirSync(copy, { recursive: true })
    copyParts(dir, copy)
    // From here on the motion counts as on, so the effect's own files may change only after this.
    renameSync(copy, before)

    mkdirSync(join(dir, 'public'), { recursive: true })
    for (const { element, name } of layers) {
      copyFileSync(join(elementDir, `cut-${element.id}.png`), join(dir, 'public', `${name}.png`))
    }
    const words = WORDS[names]
    const parts = {
      ...Object.fromEntries(
        layers.map(({ element, cut: { x, y, width, height }, name }) => [
          name,
          { name: element.title, styles: { file: `${name}.png`, x, y, width, height, opacity: 1 } },
        ]),
      ),
      motion: { name: words.motion, styles: MOTION[kind] },
    }
    // The old still and words are left out, and the old parts are replaced as a whole, while
    // properties are kept and added to.
    const { still: _still, words: _words, ...rest } = template
    const [first, ...others] = template.effects
    writeFileSync(join(dir, 'src', 'Effect.tsx'), MOVING_EFFECT)
    writeJson(join(dir, TEMPLATE), {
      ...rest,
      parts,
      effects: [{ ...first, parts: Object.keys(parts) }, ...others],
      properties: {
        ...template.properties,
        ...Object.fromEntries(
          Object.keys(MOTION[kind]).map(key => [
            key,
            { name: words[key], ...(UNITS[key] && { unit: UNITS[key] }) },
          ]),
        ),
      },
    })
    const [cue, ...cues] = content.cues
    writeJson(join(dir, CONTENT), { ...content, cues: [{ ...cue, end: SECONDS }, ...cues] })
    // If the new page cannot be built, the old effect returns and the answer is false, even when
    // putting back went well.
    if (await build(dir)) return true
    await putBack()
    return false
  }

  return { move }
}
