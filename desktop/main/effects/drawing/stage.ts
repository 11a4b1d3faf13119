// Draws an effect's player page to pictures, with nothing on the screen.

import type { Cue } from '../../../../shared/effectFormat'
import { asList, asString, isNumber, isRecord } from '../../../../shared/narrow'
import { type FontUse, type OffscreenPage, PageError, type RgbaImage, type Shell } from '../../../shell/shell'

/** Larger pictures come from a page of at most this size, drawn more densely: the page's own work stays bounded. */
const MAX_PAGE_EDGE = 1920
const SHOW_MS = 20_000
const CALL_MS = 60_000
const NOT_READY = 'player not ready'

/** Runs in a page: after it, whatever was asked of the page before is drawn. */
export const SETTLE =
  'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done))))'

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

export type Stage = Awaited<ReturnType<OpenStage>>
export type OpenStage = ReturnType<typeof createStage>

export function createStage({ openOffscreen }: Pick<Shell, 'openOffscreen'>) {
  /** Calls on one stage run one after another. Whoever opens it closes it. */
  return async function openStage(width: number, height: number) {
    const scale = stageScale(width, height)
    let size = { width, height }
    let lastPicture: RgbaImage | null = null
    const page = await openOffscreen({ ...stageSize(width, height, scale).view, density: scale })
    let gone = false
    page.onGone(() => {
      gone = true
    })

    async function pin() {
      const { root } = stageSize(size.width, size.height, scale)
      const pinned = `(${pinRoot})(${root.width}, ${root.height})`
      if (!(await evaluate(page, `${pinned} && ${SETTLE}.then(() => true)`))) throw new Error(NOT_READY)
    }

    /** Brings the frame onto the page. True when it looks just as the frame drawn last. */
    async function seek(frame: number): Promise<boolean> {
      const answer = await evaluate(page, `(${seekTo})(${frame}, () => ${SETTLE})`)
      // An empty frame in place of one that could not be drawn would spoil a film without a word.
      if (isRecord(answer)) throw new PageError(asString(answer.failure))
      return answer === true
    }

    /** Answers one and the same picture for frames that look alike. */
    async function drawRgba(frame: number): Promise<RgbaImage> {
      const isSame = await seek(frame)
      if (isSame && lastPicture) return lastPicture
      lastPicture = null
      const picture = await within(page.captureRgba(whole()), CALL_MS, 'the page does not draw')
      checkSize(picture)
      lastPicture = picture
      return picture
    }

    const whole = () => ({ x: 0, y: 0, ...size })
    function checkSize({ width, height }: Pick<RgbaImage, 'width' | 'height'>) {
      if (width === size.width && height === size.height) return
      throw new Error(`drawn at ${width}×${height}, not ${size.width}×${size.height}`)
    }

    return {
      async load(address: string) {
        lastPicture = null
        await within(page.load(address), CALL_MS, 'the page does not load')
        await pin()
      },

      async show(cue: Cue): Promise<PlayerInfo> {
        lastPicture = null
        const text = JSON.stringify(JSON.stringify(cue))
        const shown = evaluate(page, `(${showCue})(${text}, ${SHOW_MS})`)
        const info = await within(shown, SHOW_MS + 2000, NOT_READY)
        if (!isRecord(info)) throw new Error(NOT_READY)
        const { fps, frames, width, height } = info
        if (![fps, frames, width, height].every(value => isNumber(value) && value > 0)) {
          throw new Error('bad player size')
        }
        return { fps, frames, width, height } as PlayerInfo
      },

      /** Takes the size that the cue's own player has. */
      async fit(nextWidth: number, nextHeight: number) {
        if (nextWidth === size.width && nextHeight === size.height) return
        lastPicture = null
        size = { width: nextWidth, height: nextHeight }
        await page.resize(stageSize(nextWidth, nextHeight, scale).view)
        await pin()
      },

      /** What the page itself says of two frames. Most pages say nothing. */
      same: async (one: number, other: number) =>
        (await evaluate(page, `window.__lq?.same?.(${one}, ${other}) === true`)) === true,

      /** A PNG of exactly the stage's size: for single pictures. */
      async draw(frame: number): Promise<Buffer> {
        await seek(frame)
        lastPicture = null
        const png = await within(page.capturePng(whole()), CALL_MS, 'the page does not draw')
        checkSize({ width: png.readUInt32BE(16), height: png.readUInt32BE(20) })
        return png
      },
      /** For many frames in a row, which is quicker once the page has begun. */
      drawRgba,

      /** Which fonts really drew the page's text. */
      async fonts(): Promise<StageFont[]> {
        const [used, declared] = await Promise.all([page.fontsUsed(), evaluate(page, `(${declaredFonts})()`)])
        return stageFonts(used, declared)
      },

      /** The page ended by itself: whatever fails from now on says nothing about the effect. */
      isGone: () => gone,
      close: () => page.close(),
    }
  }
}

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

// What runs in the page, as text: the core's bundler would rename what functions refer to.

const pinRoot = `(width, height) => {
  if (!document.getElementById('root')) return false // no player page at all
  if (!('__lqFailure' in window)) {
    window.__lqFailure = null
    addEventListener('error', ({ error }) => { if (error) window.__lqFailure = error.message || String(error) })
  }
  const style = document.getElementById('lumaquill-stage') ?? document.createElement('style')
  style.id = 'lumaquill-stage'
  style.textContent =
    'html, body { margin: 0 !important; overflow: hidden !important }' +
    '#root { position: fixed !important; left: 0 !important; top: 0 !important;' +
    ' width: ' + width + 'px !important; height: ' + height + 'px !important }'
  document.head.append(style)
  return true
}`

// An effect's page listens once it has settled after loading. A slow one hears it the next time.
const showCue = `async (text, patienceMs) => {
  const since = performance.now()
  const isShown = () => window.__lq?.player?.current && JSON.stringify(window.__lq.cue) === text
  for (let look = 0; look === 0 || !isShown(); look++) {
    if (performance.now() - since > patienceMs) return null
    if (look % 40 === 0) window.postMessage({ type: 'sceneforge-cue', cue: JSON.parse(text) }, '*')
    await new Promise(done => setTimeout(done, look < 5 ? 4 : 50)) // most pages take it at once
  }
  const { fps, frames, width, height } = window.__lq
  return { fps, frames, width, height }
}`

// A page whose whole markup is what it was looks as it did, unless something in it moves by itself. Effects stand
// still for most of their time, and taking a picture costs twenty times as much as this comparison.
const seekTo = `async (frame, settle) => {
  const { current: player } = window.__lq.player
  player.pause()
  player.seekTo(frame)
  await settle()
  const ready = (window.__lqReady ??= new WeakSet())
  const fresh = [...document.images].filter(image => !ready.has(image))
  if (fresh.length > 0) {
    const decoded = Promise.allSettled(fresh.map(image => image.decode()))
    await Promise.race([decoded, new Promise(done => setTimeout(done, 2000))])
    for (const image of fresh) ready.add(image)
    await settle()
  }
  // The player keeps its frame empty when the effect's code throws.
  const drawing = document.querySelector('.__remotion-player')
  if (drawing?.childElementCount === 0 && window.__lqFailure) return { failure: window.__lqFailure }
  window.__lqFailure = null
  const alive = 'canvas:not([layoutsubtree]), video, iframe, object, embed, animate, animateTransform, animateMotion, set'
  const moves = document.querySelector(alive) !== null || document.getAnimations().length > 0
  const scrolled = [...document.body.querySelectorAll('*')].map(item => item.scrollTop + ' ' + item.scrollLeft)
  const look = moves ? null : document.documentElement.outerHTML + scrolled
  const same = look !== null && look === window.__lqLook
  window.__lqLook = look
  return same
}`

const declaredFonts = `() => ({
  loaded: [...document.fonts].filter(face => face.status === 'loaded').map(face => face.family),
  locals: window.__lqLocals ?? [],
})`

const unquoted = (name: string) => name.trim().replace(/^["']/, '').replace(/["']$/, '')

export function stageFonts(used: FontUse[], declared: unknown): StageFont[] {
  const { loaded, locals } = isRecord(declared) ? declared : {}
  const loadedNames = new Set(asList(loaded).map(name => unquoted(asString(name)).toLowerCase()))
  const fonts = new Map<string, StageFont>()
  for (const { text, asked, faces } of used) {
    const names = (asked.match(/"[^"]*"|'[^']*'|[^,]+/g) ?? []).map(unquoted).filter(Boolean)
    const lowerNames = names.map(name => name.toLowerCase())
    for (const { family, postscript, custom, glyphs } of faces) {
      if (glyphs === 0) continue
      const key = `${postscript} ${family} ${names.join()}`
      const before = fonts.get(key)
      if (before) {
        before.text += text
        continue
      }
      const isLoaded = (name: string) => loadedNames.has(name.toLowerCase())
      const pointedAt = asList(locals)
        .filter(isRecord)
        .filter(local => lowerNames.includes(asString(local.family).toLowerCase()))
      fonts.set(key, {
        families: names.filter(name => !isLoaded(name)),
        loaded: names.filter(isLoaded),
        locals: [...new Set(pointedAt.map(local => asString(local.name)))],
        postscript,
        family,
        custom,
        text,
      })
    }
  }
  return [...fonts.values()]
}
