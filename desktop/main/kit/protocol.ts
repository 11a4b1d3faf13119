// What core and measuring kit say to each other. The kit is a process of its own, a new one for each command: it
// measures pictures and videos for minutes without holding up the application, and has no window. Whatever needs a
// page or an effect's pictures it asks of the core.

import type { RgbaImage } from '../../shell/shell'

export type KitSettings = {
  /** The application's own folder, with the framework and the fonts of effects. */
  appDir: string
  /** Where fonts are looked for. A folder need not exist. */
  fontDirs: string[]
}

/** A page of the kit. Its addresses begin with "/", and it reaches nothing else. */
export type KitPage = {
  html: string
  /** Address to file. */
  files: Record<string, string>
  /** Address to script. */
  texts: Record<string, string>
  /** Beginning of addresses to the folder that holds what they name. */
  dirs: Record<string, string>
}

export type PixelSize = { width: number; height: number }
type OnPage = { id: string }

/** What the core does for the kit while a command runs. */
export type KitServices = {
  /** Answers the page's id. */
  open(page: KitPage): Promise<string>
  evaluate(asked: OnPage & { code: string }): Promise<unknown>
  size(asked: OnPage & PixelSize): Promise<void>
  shot(asked: OnPage & PixelSize): Promise<RgbaImage>
  close(asked: OnPage): Promise<void>
  /** Frames count from the cue's start; those outside of it are left out. */
  stills(asked: EffectFrames): Promise<[frame: number, file: string][]>
  /** A script that brings one of the functions of `in-page/letters`. The core keeps it for the next run. */
  letterScript(name: LetterFunction): Promise<string>
}
export type LetterFunction = 'fitFonts' | 'fitFaces'
export type EffectFrames = {
  /** The effect's folder. */
  dir: string
  /** The cue's place in content.json. */
  index: number
  frames: number[]
  /** The folder that the pictures are written to. */
  target: string
}

export type StartMessage = { start: { settings: KitSettings; command: string; args: unknown } }
export type AnswerMessage = { answer: number; value?: unknown; error?: string }
export type CoreMessage = StartMessage | AnswerMessage
export type AskMessage = { ask: number; what: string; args: unknown }
export type KitMessage = AskMessage | { done: unknown } | { failed: string }
