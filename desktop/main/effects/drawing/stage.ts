// Draws an effect's player page to pictures, with nothing on the screen.

import type { Cue } from '../../../../shared/effectFormat'
import { asList, asString, isNumber, isRecord } from '../../../../shared/narrow'
import type { FontUse, OffscreenPage, Shell } from '../../../shell/shell'
import { createCanvas, createInkInbox, type Ink } from './ink'
import { createProof, looksSame, type Proof } from './proofs'
import { checkSize, takeInk } from './takeInk'

/** Larger pictures come from a page of at most this size, drawn more densely: the page's own work stays bounded. */
const MAX_PAGE_EDGE = 1920
const SHOW_MS = 20_000
const CALL_MS = 60_000
const NOT_READY = 'player not ready'
// What a page tells is kept, saved and shown, and an effect can let its page tell anything.
const LONGEST_NAME = 255
const MOST_FONT_NAMES = 20
const MOST_FACES = 50
const MOST_LETTERS = 10_000

/** Device pixels for each CSS pixel of the page. It stays what it was when the stage opened. */
export const stageScale = (width: number, height: number) =>
  Math.max(1, Math.ceil(Math.max(width, height) / MAX_PAGE_EDGE))

/** The size of the page's root, fractions allowed, and of the view around it. */
export function stageSize(width: number, height: number, scale: number) {
  const root = { width: width / scale, height: height / scale }
  return { root, view: { widthPx: Math.ceil(root.width), heightPx: Math.ceil(root.height) } }
}

export type PlayerInfo = { fps: number; frames: number; width: number; height: number }

/** The texts that one face drew under one request for fonts. */
export type StageFont = {
  /** Asked for by name, and those of them that the page itself brings. */
  families: string[]
  loaded: string[]
  /** Names of installed faces that the page's own font declarations point at. */
  locals: string[]
  postscript: string
  family: string
  custom: boolean
  text: string
}

/** Hears whether a frame that was drawn already looks as its page. */
export type OnCheck = (holds: Promise<boolean>) => void

export type Stage = Awaited<ReturnType<OpenStage>>
export type OpenStage = ReturnType<typeof createStage>

export function createStage({ openOffscreen }: Pick<Shell, 'openOffscreen'>) {
  const proofs = new Map<string, Proof>()

  /** Frames are drawn in the order in which they are asked for. Whoever opens a stage closes it. */
  return async function openStage(width: number, height: number) {
    const scale = stageScale(width, height)
    let size = { width, height }
    let proof = createProof()
    let player: PlayerInfo | null = null
    let lastInk: Promise<Ink> | null = null
    const page = await openOffscreen({ ...stageSize(width, height, scale).view, density: scale })
    const inbox = createInkInbox()
    const socket = page.listen(inbox.onMessage)
    let lastNumber = 0
    const missingFonts = new Set<string>()
    let gone = false
    page.onGone(() => {
      gone = true
    })

    async function pin() {
      const { root } = stageSize(size.width, size.height, scale)
      const pinned = `window.__lqDrawn?.pin(${root.width}, ${root.height}).then(() => true)`
      if (!(await evaluate(page, pinned))) throw new Error(NOT_READY) // no player page at all
    }

    /** Takes a picture of the frame that the page shows, and lets it go on to the next. */
    async function taken<T>(take: () => Promise<T>): Promise<T> {
      try {
        return await within(take(), CALL_MS, 'the page does not draw')
      } finally {
        await evaluate(page, '__lqDrawn.taken()').catch(() => {}) // the page's end fails `take` already
      }
    }
    const shownInk = () =>
      taken(async () => {
        const isResizable = (await page.evaluate('__lqDrawn.isResizable()')) === true
        return takeInk(page, size, { isResizable })
      })
    const show = (frame: number) => evaluate(page, `__lqDrawn.draw(${frame})`)

    /** Lets the page draw the frame itself, if it can. */
    async function record(frame: number, aside = false): Promise<Recorded> {
      const number = ++lastNumber
      const sent = inbox.take(number)
      const wish = { ...size, number, socket, aside, avoid: proof.wrong() }
      const drawn = await evaluate(page, `__lqDrawn.draw(${frame}, ${JSON.stringify(wish)})`)
      if (!isRecord(drawn)) throw new Error('the page does not draw')
      const { is } = drawn
      const features = namesIn(drawn.features)
      for (const font of namesIn(drawn.missingFonts))
        if (missingFonts.size < MOST_FONT_NAMES) missingFonts.add(font)
      // Told as sent, and lost on the way when the page ends.
      if (is === 'ink') return { ink: await within(sent, CALL_MS, 'the page does not draw'), features }
      inbox.forget(number)
      if (is === 'same' || is === 'shown') return is
      return 'lost'
    }

    async function drawnInk(frame: number, before: Promise<Ink> | null, onCheck?: OnCheck): Promise<Ink> {
      const drawn = await record(frame)
      if (drawn === 'same' && before) return before
      if (drawn === 'shown') return shownInk()
      if (typeof drawn === 'object') {
        const holds = proof.holds(drawn.features, () => compare(frame))
        onCheck?.(holds)
        if (onCheck || (await holds)) return drawn.ink
      }
      await show(frame)
      return shownInk()
    }

    /** Whether the page draws itself as it is shown. Most things come out of nothing: a later frame tells more. */
    async function compare(frame: number): Promise<boolean> {
      const { fps, frames } = player!
      const paint = (ink: Ink) => createCanvas(size.width, size.height)(ink)
      for (const at of [Math.min(frames - 1, frame + Math.ceil(fps / 3)), frame]) {
        const recorded = record(at, true).then(async drawn => {
          if (drawn === 'shown') await taken(async () => {})
          return drawn
        })
        // Taken while the pixels of the recording are on their way.
        const [drawn, shown] = await Promise.all([recorded, show(at).then(shownInk)])
        if (typeof drawn === 'object') return looksSame(size.width, paint(shown), paint(drawn.ink))
      }
      return false
    }

    /** A frame that is still being drawn belongs to what the page shows now. */
    const drawnSoFar = () => lastInk?.catch(() => {})

    return {
      async load(address: string) {
        await drawnSoFar()
        proof = proofs.get(address) ?? createProof()
        proofs.set(address, proof)
        await within(page.load(address), CALL_MS, 'the page does not load')
        await pin()
      },

      async show(cue: Cue): Promise<PlayerInfo> {
        await drawnSoFar()
        const text = JSON.stringify(JSON.stringify(cue))
        const shown = evaluate(page, `__lqDrawn.show(${text}, ${SHOW_MS})`)
        const info = await within(shown, SHOW_MS + 2000, NOT_READY)
        if (!isRecord(info)) throw new Error(NOT_READY)
        const { fps, frames, width, height } = info
        if (![fps, frames, width, height].every(value => isNumber(value) && value > 0)) {
          throw new Error('bad player size')
        }
        player = { fps, frames, width, height } as PlayerInfo
        return player
      },

      /** Takes the size that the cue's own player has. */
      async fit(nextWidth: number, nextHeight: number) {
        if (nextWidth === size.width && nextHeight === size.height) return
        size = { width: nextWidth, height: nextHeight }
        await page.resize(stageSize(nextWidth, nextHeight, scale).view)
        await pin()
      },

      /** A PNG of exactly the stage's size: for single pictures. */
      async draw(frame: number): Promise<Buffer> {
        await show(frame)
        const png = await taken(() => page.capturePng({ x: 0, y: 0, ...size }))
        checkSize({ width: png.readUInt32BE(16), height: png.readUInt32BE(20) }, size)
        return png
      },

      /**
       * For many frames in a row. Those that look alike are one and the same. A frame does not wait for a check that
       * somebody hears of: when one does not hold, all frames have to be drawn anew.
       */
      drawInk(frame: number, onCheck?: OnCheck): Promise<Ink> {
        lastInk = drawnInk(frame, lastInk, onCheck)
        return lastInk
      },

      /** Of the frames drawn by `drawInk` so far: files of fonts that did not load, so that others took their place. */
      missingFonts,

      /** Which fonts really drew the page's text. */
      async fonts(): Promise<StageFont[]> {
        const [used, declared] = await Promise.all([
          page.fontsUsed(),
          evaluate(page, '__lqDrawn.declaredFonts()'),
        ])
        return stageFonts(used, declared)
      },

      /** The page ended by itself: whatever fails from now on says nothing about the effect. */
      isGone: () => gone,
      close: () => page.close(),
    }
  }
}

type Recorded = 'same' | 'shown' | 'lost' | { ink: Ink; features: string[] }

const isName = (name: unknown): name is string => typeof name === 'string' && name.length <= LONGEST_NAME
const namesIn = (list: unknown) => asList(list).filter(isName)
const fontNamesIn = (list: unknown[]) => [...new Set(namesIn(list))].slice(0, MOST_FONT_NAMES)

const evaluate = (page: OffscreenPage, code: string) =>
  within(page.evaluate(code), CALL_MS, 'the page does not answer')

// A page in an endless loop answers nothing, not even that it failed.
async function within<T>(work: Promise<T>, ms: number, failure: string): Promise<T> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(failure)), ms)
  })
  try {
    return await Promise.race([work, late])
  } finally {
    clearTimeout(timer)
  }
}

const unquoted = (name: string) => name.trim().replace(/^["']/, '').replace(/["']$/, '')

export function stageFonts(used: FontUse[], declared: unknown): StageFont[] {
  const { loaded, locals } = isRecord(declared) ? declared : {}
  const loadedNames = new Set(namesIn(loaded).map(name => unquoted(name).toLowerCase()))
  const fonts = new Map<string, StageFont>()
  for (const { text, asked, faces } of used) {
    const listed = asked.slice(0, MOST_FONT_NAMES * LONGEST_NAME).match(/"[^"]*"|'[^']*'|[^,]+/g) ?? []
    const names = fontNamesIn(listed.map(unquoted).filter(Boolean))
    const lowerNames = names.map(name => name.toLowerCase())
    for (const { family, postscript, custom, glyphs } of faces) {
      if (glyphs === 0 || !isName(family) || !isName(postscript)) continue
      const key = `${postscript} ${family} ${names.join()}`
      const before = fonts.get(key)
      if (before) {
        before.text += text.slice(0, MOST_LETTERS - before.text.length)
        continue
      }
      if (fonts.size >= MOST_FACES) continue
      const isLoaded = (name: string) => loadedNames.has(name.toLowerCase())
      const pointedAt = asList(locals)
        .filter(isRecord)
        .filter(local => lowerNames.includes(asString(local.family).toLowerCase()))
      fonts.set(key, {
        families: names.filter(name => !isLoaded(name)),
        loaded: names.filter(isLoaded),
        locals: fontNamesIn(pointedAt.map(local => local.name)),
        postscript,
        family,
        custom,
        text: text.slice(0, MOST_LETTERS),
      })
    }
  }
  return [...fonts.values()]
}
