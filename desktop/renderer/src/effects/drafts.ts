// What was typed for an effect and is not saved yet. It stays with the page, also while another effect is open.
import type { Cue } from '../../../../shared/effectFormat'
import { sameCue, type Typed, textFields, withTyped } from '../player/cueText'

/** What was typed, by the id of its cue. */
export type Drafts = Readonly<Record<string, Typed>>

/** Without those that would change nothing. */
export function openDrafts(drafts: Drafts, cues: readonly Cue[]): Drafts {
  const kept = Object.entries(drafts).filter(([id, texts]) => {
    const saved = cues.find(cue => cue.id === id)
    return saved && !sameCue(withTyped(saved, texts), saved)
  })
  return kept.length === Object.keys(drafts).length ? drafts : Object.fromEntries(kept)
}

/**
 * Without the texts that this cue was saved with. What was typed since stays, and so does a text that reads another
 * way than it was saved: a space at its end may be followed by a word.
 */
export function withoutSaved(drafts: Drafts, saved: Cue): Drafts {
  const { [saved.id]: typed = {}, ...others } = drafts
  const values = new Map(textFields(saved).map(({ key, value }) => [key, value]))
  const left = Object.entries(typed).filter(([key, text]) => values.get(key) !== text)
  return left.length > 0 ? { ...others, [saved.id]: Object.fromEntries(left) } : others
}
