// Films are what a member saw: each frame of these effects is held against a picture of the page itself, taken once
// the page had all the time it wanted. From the middle on, every effect does something that is easily missed.

import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { ExportTask } from '../desktop/bridge/exports'
import { writeJson } from '../desktop/main/base/jsonFiles'
import { newEffect } from '../desktop/main/effects/library/newEffect'
import type { Cue } from '../shared/effectFormat'
import { repoDir } from '../tools/build'
import { withSignedInApp } from '../tools/signedIn'
import { type EffectPage, startEffectPages } from './effectPages'

const [WIDTH, HEIGHT] = [320, 240]
/**
 * Each cue lasts three seconds, so the canvas below gets 30 / 3 = 10 frames per second.
 */
const FRAMES = 30
/**
 * The frame at which a trial is first mounted. Before it just the small green square and the
 * trial's style rules are there, so loading and measuring start in the middle of the film. The
 * number is also written into the effect's source, which keeps both sides in step.
 */
const CHANGE = 20

/**
 * The source of the effect that is filmed. Effect picks a trial by the id of the cue, so one
 * component serves all the cues. Strings inside are joined with plus signs because a backtick or a
 * dollar brace would belong to the outer literal. Several trials change again after they appear:
 * growing falls from scale 1 to 24 / 30 = 0.8 at frame 24, shadow turns at frame 25, and
 * highlighted colours frame - 20 letters, none at frame 20 and nine, "Word by w", at frame 29.
 */
const EFFECT = `import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { cancelRender, continueRender, delayRender, staticFile, useCurrentFrame } from 'remotion'

const box = (left, top, width, height, more) => ({ position: 'absolute', left, top, width, height, ...more })
const photo = 'url("' + staticFile('photo.jpg') + '")'

const trials = {
  depth: () => (
    <div style={box(60, 60, 120, 120, { transformStyle: 'preserve-3d' })}>
      <div style={box(0, 0, 120, 120, { background: '#c00', transform: 'translateZ(20px)' })} />
      <div style={box(30, 30, 120, 120, { background: '#06c' })} />
    </div>
  ),
  fixed: () => <div style={{ ...box(60, 60, 120, 120, { background: '#c00' }), position: 'fixed' }} />,
  turned: ({ frame }) => (
    <div style={box(20, 60, 280, 120, { perspective: 300 })}>
      <div style={{ font: '900 60px sans-serif', color: '#c00', transform: 'rotateY(' + (frame * 2 - 50) + 'deg)' }}>Door</div>
    </div>
  ),
  growing: ({ frame }) => (
    <div style={box(20, 60, 280, 120, { font: '900 60px sans-serif', color: '#c00', willChange: 'transform',
      transform: 'scale(' + (frame < 24 ? 1 : frame / 30) + ')' })}>Grow</div>
  ),
  picture: () => <div style={box(20, 20, 280, 200, { backgroundImage: photo, backgroundSize: 'cover' })} />,
  masked: () => (
    <>
      <img src={staticFile('photo.jpg')} style={box(20, 20, 130, 200)} />
      <div className="cut" style={box(170, 20, 130, 200)} />
    </>
  ),
  font: () => (
    <div style={box(10, 60, 300, 100, { font: '60px Late, serif', color: '#c00' })}>
      <style>{'@font-face { font-family: Late; src: url("' + staticFile('late.ttf') + '") }'}</style>
      Letters
    </div>
  ),
  measured() {
    const text = useRef(null)
    const [width, setWidth] = useState(0)
    useEffect(() => {
      const observer = new ResizeObserver(() => setWidth(text.current.offsetWidth))
      observer.observe(text.current)
      return () => observer.disconnect()
    }, [])
    return (
      <div style={box(10, 60, 300, 100, { font: '40px sans-serif', color: '#c00' })}>
        <span ref={text}>Underlined</span>
        <div style={box(0, 60, width, 12, { background: '#06c' })} />
      </div>
    )
  },
  delayed() {
    const [isThere, setThere] = useState(false)
    const [handle] = useState(() => delayRender('the late square'))
    useEffect(() => {
      setTimeout(() => {
        setThere(true)
        continueRender(handle)
      }, 400)
    }, [])
    return isThere && <div style={box(60, 60, 120, 120, { background: '#c00' })} />
  },
  stroked: ({ frame }) => (
    <div style={box(10, 10, 300, 220, { font: '900 170px sans-serif', color: '#fc0', WebkitTextStroke: '30px #c00',
      opacity: frame < 25 ? 1 : 0.7 })}>
      Wk
    </div>
  ),
  filtered: ({ frame }) => (
    <div style={box(20, 40, 280, 140, { font: '900 70px sans-serif', color: '#06c', filter: 'url(#torn)' })}>
      <svg width="0" height="0">
        <filter id="torn">
          <feTurbulence baseFrequency="0.03" seed={frame} />
          <feDisplacementMap in="SourceGraphic" scale="14" />
        </filter>
      </svg>
      Torn
    </div>
  ),
  canvas({ frame }) {
    const canvas = useRef(null)
    useEffect(() => {
      const picture = new Image()
      picture.onload = () => {
        const context = canvas.current.getContext('2d')
        context.drawImage(picture, 0, 0, 200, 150)
        context.fillRect(frame * 3, 20, 40, 40)
      }
      picture.src = staticFile('photo.jpg')
    }, [frame])
    return <canvas ref={canvas} width="200" height="150" style={box(40, 40, 200, 150)} />
  },
  shadow({ frame }) {
    const host = useRef(null)
    useEffect(() => {
      const root = host.current.shadowRoot ?? host.current.attachShadow({ mode: 'open' })
      const turn = frame < 25 ? '' : 'perspective(300px) rotateY(40deg)'
      root.innerHTML = '<style>b { display: block; font: 900 90px sans-serif; color: #c00 }</style>' +
        '<b style="transform: ' + turn + '">' + Math.floor(frame / 3) + '</b>'
    }, [frame])
    return <div ref={host} style={box(60, 60, 160, 120)} />
  },
  highlighted({ frame }) {
    const words = useRef(null)
    useEffect(() => {
      const range = new Range()
      range.setStart(words.current.firstChild, 0)
      range.setEnd(words.current.firstChild, frame - ${CHANGE})
      CSS.highlights.set('sung', new Highlight(range))
    }, [frame])
    return (
      <div ref={words} style={box(10, 60, 300, 120, { font: '900 60px sans-serif', color: '#06c' })}>
        Word by word
      </div>
    )
  },
  otherFont: () => (
    <div style={box(10, 60, 300, 100, { font: '60px Gone, serif', color: '#c00' })}>
      <style>{'@font-face { font-family: Gone; src: url("' + staticFile('gone.ttf') + '") }'}</style>
      Letters
    </div>
  ),
  missing: () => <div style={box(20, 20, 280, 200, { backgroundImage: 'url("' + staticFile('50%.jpg') + '")' })} />,
  cancelled() {
    useLayoutEffect(() => cancelRender(new Error('no letters came')), [])
    return null
  },
}

/** Known long before there is anything that they apply to. */
const rules = {
  masked: '.cut { background: #c00; mask-image: ' + photo + ' }',
  highlighted: '::highlight(sung) { color: #c00 }',
}

export function Effect({ cue }) {
  const frame = useCurrentFrame()
  const Trial = trials[cue.id]
  return (
    <>
      <style>{rules[cue.id]}</style>
      <div style={box(0, 0, 8, 8, { background: '#0a0' })} />
      {frame >= ${CHANGE} && <Trial frame={frame} />}
    </>
  )
}
`
/**
 * The trials whose films must succeed; each name has to be a key of trials in the source above.
 * otherFont belongs here although its font file does not exist: the film falls back to serif and
 * reports the file as skipped.
 */
const SHOWN = [
  ...['depth', 'fixed', 'turned', 'growing', 'picture', 'masked', 'font', 'otherFont'],
  ...['measured', 'delayed', 'stroked', 'filtered', 'canvas', 'shadow', 'highlighted'],
]

// The films are made one after another, while each finished one is compared in a page of its own
// alongside the next export. The results are gathered at the end, so one wrong film does not hide
// the others.
test('every frame of a film is the page as it settles, or the film fails and says why', () =>
  withSignedInApp(async ({ page }) => {
    const pages = await startEffectPages()
    try {
      const root = await page.evaluate<string, []>('window.lumaquill.projectsRoot()')
      const { id, dir } = newEffect(root, 'Trials', { kind: 'new' })
      writeFileSync(join(dir, 'src', 'Effect.tsx'), EFFECT)
      // Two more trials join the shown ones, and their films must fail with a reason.
      const cues = [...SHOWN, 'missing', 'cancelled'].map(trial => ({
        id: trial,
        class: 'a',
        start: 0,
        end: 3,
      }))
      // Ten frames per second over the three seconds of a cue give exactly the 30 frames that
      // compare expects.
      const canvas = { width: WIDTH, height: HEIGHT, fps: FRAMES / 3 }
      writeJson(join(dir, 'template.json'), { canvas, effects: [{ class: 'a', name: 'A' }] })
      writeJson(join(dir, 'content.json'), { cues })
      mkdirSync(join(dir, 'public'), { recursive: true })
      // A real font under the name that the font trial asks for. Neither gone.ttf nor 50%.jpg is
      // put into this folder, which is what otherFont and missing rely on.
      copyFileSync(join(repoDir, 'shared/fonts/Anton-Regular.ttf'), join(dir, 'public', 'late.ttf'))
      await photo(join(dir, 'public', 'photo.jpg'))

      // The export answers with the id of a task, not with the film. The wait is for endedAt and
      // not for success, so a failed film comes back too and its error can be checked.
      async function filmOf(cue: Cue): Promise<ExportTask> {
        const answer = await page.evaluate(
          (effect: string, one: Cue) => window.lumaquill!.galleryExport(effect, one, 'video'),
          ...([id, cue] as const),
        )
        if (!answer.ok) throw new Error(answer.error)
        return page.waitFor<ExportTask>(
          `lumaquill.exportsList().then(all => all.find(one => one.id === '${answer.task}' && one.endedAt))`,
          `the film "${cue.id}"`,
        )
      }
      // The effect was written straight to disk, so the gallery has to list it before an export
      // can name it.
      await page.waitFor(`lumaquill.galleryEffects().then(all => all.some(one => one.id === '${id}'))`)
      const compared: Promise<string[]>[] = []
      for (const cue of cues) {
        const film = await filmOf(cue)
        if (!SHOWN.includes(cue.id)) {
          // The percent sign must come back as it stands in the file's name, and the words of
          // cancelRender must arrive unchanged.
          const reason = cue.id === 'missing' ? /^public\/50%\.jpg missing$/ : /^no letters came$/
          expect([film.state, film.error], cue.id).toEqual(['failed', expect.stringMatching(reason)])
          continue
        }
        expect([film.state, film.error], cue.id).toEqual(['done', null])
        // A missing font is named but does not stop the film, unlike the missing picture.
        expect(film.skipped, cue.id).toEqual(cue.id === 'otherFont' ? ['gone.ttf'] : [])
        pages.serve(id, dir)
        const settled = pages.open(`/${id}/live/index.html?export`, WIDTH, HEIGHT)
        // Not awaited here, so that the next export can start meanwhile.
        compared.push(settled.then(reference => compare(film.path!, reference, cue)))
      }
      // Each comparison gives a list of its wrong frames, and joined they must be empty. An entry
      // such as "turned 25: 312" names the trial, the frame and the number of differing pixels.
      expect((await Promise.all(compared)).flat(), 'frames with other pixels').toEqual([])
    } finally {
      await pages.close()
    }
  }))

/** Large and noisy: it takes its time to load and to decode. */
const photo = (file: string) =>
  sharp({
    create: {
      width: 4000,
      height: 3000,
      channels: 3,
      background: '#888',
      noise: { type: 'gaussian', mean: 128, sigma: 10 },
    },
  })
    .tint('#3af')
    .jpeg({ quality: 95 })
    .toFile(file)

/**
 * Decodes the whole film to raw pixels, then leads the reference page through the same frames and
 * compares the two one by one. It closes the page when it is done.
 */
async function compare(film: string, page: EffectPage, cue: Cue): Promise<string[]> {
  const args = ['-v', 'error', '-i', film, '-pix_fmt', 'rgba', '-f', 'rawvideo', '-']
  // A frame takes 320 * 240 * 4 = 307,200 bytes and thirty of them 9,216,000, more than the
  // default buffer of execFileSync holds.
  const frames = execFileSync('ffmpeg', args, { maxBuffer: 1024 ** 3 })
  const size = WIDTH * HEIGHT * 4
  // A lost or doubled frame would shift all later comparisons, so the count is checked first.
  // Another picture size would show here as well.
  expect(frames.length / size, `frames of ${cue.id}`).toBe(FRAMES)
  // The page may not listen yet when the first message is sent, so the cue is posted again every
  // 50 ms until the player exists and holds this cue.
  await page.evaluate(`new Promise(resolve => {
    const look = () => {
      if (window.__lq?.player.current && __lq.cue.id === '${cue.id}') return resolve()
      postMessage({ type: 'sceneforge-cue', cue: ${JSON.stringify(cue)} })
      setTimeout(look, 50)
    }
    look()
  })`)
  // It comes from this very process, which may be comparing other films when the page asks for it.
  await page.evaluate(`(window.photo = Object.assign(new Image(), { src: '../public/photo.jpg' })).decode()`)
  const wrong: string[] = []
  for (let frame = 0; frame < FRAMES; frame++) {
    // The frames are visited in order, as a trial keeps state between them. Frame 20 gets three
    // seconds because the trial is mounted there and starts to load; the others get 100 ms. The
    // comma makes the promise the value that is awaited.
    await page.evaluate(`__lq.player.current.seekTo(${frame}),
      new Promise(resolve => setTimeout(resolve, ${frame === CHANGE ? 3000 : 100}))`)
    // On a busy machine the page may take much longer to settle. A wrong frame stays wrong.
    const untilMs = Date.now() + 60_000
    let others = 0
    // At least one picture is taken, and the first that matches ends the loop. A frame that stays
    // wrong costs the full minute.
    do {
      const shown = await sharp(await page.picture())
        .ensureAlpha()
        .raw()
        .toBuffer()
      // Frame 20, for example, begins at byte 20 * 307,200 = 6,144,000 of the decoded film.
      others = otherPixels(frames.subarray(frame * size, (frame + 1) * size), shown)
    } while (others > 0 && Date.now() < untilMs)
    if (others > 0) wrong.push(`${cue.id} ${frame}: ${others}`)
  }
  await page.close()
  return wrong
}

/** How many pixels look different. The film's colours are rounded, and the smoothing of an edge may be, too. */
function otherPixels(one: Uint8Array, other: Uint8Array): number {
  let count = 0
  // Both pictures hold four bytes for each pixel, red, green, blue and alpha, and must have the
  // same size.
  for (let at = 0; at < one.length; at += 4) {
    // A colour counts as much as it is opaque: 200 at alpha 128 is about 100, and a fully
    // transparent pixel is 0 whatever colour is stored in it.
    const seen = (picture: Uint8Array, channel: number) => (picture[at + channel]! * picture[at + 3]!) / 255
    const isOther = [0, 1, 2].some(channel => Math.abs(seen(one, channel) - seen(other, channel)) > 24)
    // Alpha needs its own check: opaque black and full transparency both give 0 in every colour. A
    // difference of exactly 24 still passes, and a pixel counts once however many channels differ.
    if (isOther || Math.abs(one[at + 3]! - other[at + 3]!) > 24) count++
  }
  return count
}
