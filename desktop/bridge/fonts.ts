// The font of a project's captions.

import type { NamesLanguage } from './account'
import { call } from './call'

export type FontChoice = { family: string; from: 'workspace' | 'system' }
/**
 * `url` and `local` are both optional, so the type allows a face with either, both or neither, and
 * a reader has to cope with each case.
 */
export type FontFace = { url?: string; local?: string; weight: number; italic: boolean }
export type FontEntry = { family: string; zh: string | null; faces: FontFace[] }
export type ProjectFonts = {
  choice: FontChoice | null
  missing: boolean
  fallback: string
  workspace: FontEntry[]
  system: FontEntry[]
}

/**
 * `projectFontSet` also takes null, the value that `choice` has when no font is chosen.
 */
export const fontCalls = {
  projectFonts: call<(id: string, language: NamesLanguage) => ProjectFonts | null>(),
  projectFontSet: call<(id: string, choice: FontChoice | null) => boolean>(),
  fontsImport: call<() => { family: string | null; skipped: string[] }>(),
}
