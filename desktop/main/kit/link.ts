// The kit's link to the core: the settings of this run, pages to measure in, and pictures of effects.

import { join } from 'node:path'
import { createEffectBuild, type PageSource } from '../../../shared/node/effectBuild'
import { unpacked } from '../../../shared/node/platform'
import type { RgbaImage } from '../../shell/shell'
import type { EffectFrames, KitPage, KitServices, KitSettings, LetterFunction, PixelSize } from './protocol'

/** Asks the core for one of its services. Several asks may be under way at once. */
export type Ask = <Name extends keyof KitServices>(
  what: Name,
  args: Parameters<KitServices[Name]>[0],
) => ReturnType<KitServices[Name]>

let machine: { settings: KitSettings; ask: Ask } | null = null

/** Said once, before the command begins. */
export function setMachine(settings: KitSettings, ask: Ask) {
  machine = { settings, ask }
}
function linked() {
  if (!machine) throw new Error('the kit has no link to the core yet')
  return machine
}

export const fontDirs = () => linked().settings.fontDirs

/** Whoever opens it closes it. */
export type PageHandle = {
  /** Runs an expression in the page; a promise is awaited. */
  evaluate(code: string): Promise<unknown>
  size(width: number, height: number): Promise<void>
  /** The page from its top left corner. What it leaves empty is transparent. */
  shot(width: number, height: number): Promise<RgbaImage>
  close(): Promise<void>
}

export async function openPage(page: Partial<KitPage>): Promise<PageHandle> {
  const { ask } = linked()
  const id = await ask('open', { html: '', files: {}, texts: {}, dirs: {}, ...page })
  const sized = (width: number, height: number): { id: string } & PixelSize => ({ id, width, height })
  return {
    evaluate: code => ask('evaluate', { id, code }),
    size: (width, height) => ask('size', sized(width, height)),
    shot: (width, height) => ask('shot', sized(width, height)),
    close: () => ask('close', { id }),
  }
}

/** Draws frames of a cue, counted from its start. Those outside of it are missing from the answer. */
export const renderStills = async (
  dir: string,
  index: number,
  frames: number[],
  target: string,
): Promise<Map<number, string>> =>
  new Map(await linked().ask('stills', { dir, index, frames, target } satisfies EffectFrames))

/** Bundles a page given as text, with the effect framework in reach. Fails with the bundler's errors. */
export const bundlePage = (page: PageSource): Promise<string> =>
  createEffectBuild(linked().settings.appDir).bundlePage(page)

/** The code that runs a function of `in-page/letters` in a page. */
export const callOf = async (name: LetterFunction, ask: object): Promise<string> =>
  `${await linked().ask('letterScript', name)}\n${name}(${JSON.stringify(ask)})`

/** Code that is made for pages, for the imports of such a page. */
export const inPageModule = (name: string) => unpacked(join(linked().settings.appDir, 'in-page', name))
