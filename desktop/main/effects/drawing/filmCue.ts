// One cue as a film. A page takes its time to open, and ffmpeg does to run at full speed, so both begin at once.

import type { Cue } from '../../../../shared/effectFormat'
import { throwIfCancelled } from '../../base/cancelling'
import type { FeedFrames, RawFilm } from '../../media/ffmpeg'
import type { Size } from '../library/effectTexts'
import type { Effect } from '../library/scanEffects'
import { drawFrames } from './drawFrames'
import { playerAddress, readyStage, showFitted, shut } from './effectStage'
import { type OpenStage, type Stage, stageScale } from './stage'

/** Whoever films one cue of an effect often goes on with the next: for so long its page stays open. */
const REST_MS = 30_000

class OtherFilm extends Error {
  constructor(readonly film: RawFilm) {
    super('the player draws another film than the template says')
  }
}

/** A page drew itself otherwise than it shows itself. What was wrong is known from then on. */
class OtherLook extends OtherFilm {}

export type FilmJob = {
  effect: Pick<Effect, 'id' | 'dir'>
  cue: Cue
  /** What the template says about the cue's film. Its player has the last word. */
  expected: RawFilm
  /** The size to draw in, for a canvas of the player's size. */
  sizeFor: (canvas: Size) => Size
  encode: (film: RawFilm, feed: FeedFrames) => Promise<unknown>
  signal: AbortSignal | undefined
  onProgress: (fraction: number) => void
}

export type CueFilms = ReturnType<typeof createCueFilms>

export function createCueFilms(openStage: OpenStage) {
  let kept: { key: string; stage: Stage; timer: NodeJS.Timeout } | null = null

  function letGo() {
    const { key = '', stage = null, timer } = kept ?? {}
    clearTimeout(timer)
    kept = null
    return { key, stage }
  }

  /** Answers the files of fonts that did not load: other letters stand in the film, as they do in the window. */
  async function filmCue({
    effect,
    cue,
    expected,
    sizeFor,
    encode,
    signal,
    onProgress,
  }: FilmJob): Promise<string[]> {
    const address = playerAddress(effect)
    const key = `${address} ${stageScale(expected.width, expected.height)}`
    const open = () => readyStage(openStage, expected, page => page.load(address))
    async function openOrKept(): Promise<Stage> {
      const before = letGo()
      if (before.stage && before.key === key && !before.stage.isGone()) return before.stage
      await shut(before.stage)
      return open()
    }
    async function show(stage: Stage) {
      stage.missingFonts.clear()
      const { fps, frames, ...canvas } = await showFitted(stage, cue)
      const size = sizeFor(canvas)
      await stage.fit(size.width, size.height)
      return { stage, film: { ...size, fps, frames } }
    }

    const opened = openOrKept()
    async function film(wanted: RawFilm, { isTrusting }: { isTrusting: boolean }) {
      const ready = opened.then(show)
      ready.catch(() => {}) // told by the film
      // The first film of a new build is compared with its page while it is encoded.
      const checks: Promise<void>[] = []
      let looksOther = false
      let written = 0
      let missingFonts: string[] = []
      function onCheck(holds: Promise<boolean>) {
        const checked = holds.then(isEqual => {
          looksOther ||= !isEqual
        })
        checked.catch(() => {}) // told before the last frame
        checks.push(checked)
      }
      // The page has its first wish before ffmpeg starts, which holds this process up.
      await new Promise(resolve => setImmediate(resolve))
      await encode(wanted, async write => {
        const { stage, film } = await ready
        if (film.fps !== wanted.fps || film.width !== wanted.width || film.height !== wanted.height)
          throw new OtherFilm(film)
        missingFonts = await drawFrames(
          film,
          { first: stage, openAnother: async () => (await show(await open())).stage },
          async (frame, onPage) => {
            throwIfCancelled(signal)
            if (looksOther) throw new OtherLook(film)
            return onPage(page => page.drawInk(frame, isTrusting ? onCheck : undefined))
          },
          async (frame, isRepeated) => {
            if (++written === film.frames) await Promise.all(checks) // as long as all pages are there
            if (looksOther) throw new OtherLook(film)
            await write(frame, isRepeated)
          },
          frame => onProgress((frame + 1) / film.frames),
        )
      })
      return missingFonts
    }
    const again = (error: unknown) => {
      if (error instanceof OtherFilm) return film(error.film, { isTrusting: !(error instanceof OtherLook) })
      throw error
    }
    try {
      const missingFonts = await film({ ...expected, ...sizeFor(expected) }, { isTrusting: true })
        .catch(again)
        .catch(again)
      kept = { key, stage: await opened, timer: setTimeout(() => shut(letGo().stage), REST_MS) }
      kept.timer.unref()
      return missingFonts
    } catch (error) {
      await opened.then(shut, () => {})
      throw error
    }
  }

  return { filmCue, close: () => shut(letGo().stage) }
}
