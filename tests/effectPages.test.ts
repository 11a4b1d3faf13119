/*
 * Builds one awkward effect into a temporary folder, serves it, and checks how its page talks with
 * the page around it. The folder, the server and the effect's id are set up once and shared; each
 * test opens its own host page with the effect in an iframe. Tests steer it by running strings of
 * code in the host, which posts messages into the frame and keeps what comes back in `heard`. They
 * cover cues, missing fonts, the clock, and finding the parts under a click.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { newEffect } from '../desktop/main/effects/library/newEffect'
import { createEffectBuild } from '../shared/node/effectBuild'
import { repoDir } from '../tools/build'
import { type EffectPage, startEffectPages } from './effectPages'

// One effect that draws its things in all the ways that make a part hard to find.
const EFFECT = `import { interpolateColors, useCurrentFrame } from 'remotion'
import { part } from './spec'

const at = (left, top, width, height) => ({ position: 'absolute', left, top, width, height })

export function Effect({ cue }) {
  const frame = useCurrentFrame()
  if (cue.broken) throw new Error('cannot draw ' + cue.id)
  return (
    <>
      <style>{'@font-face { font-family: "Gone Sans"; src: url(/gone.woff2) }'}</style>
      <p style={{ ...at(0, 0, 1, 1), fontFamily: 'Gone Sans' }}>.</p>
      <div style={{ ...at(0, 0, 1000, 1000), color: part('words')('color'), font: '50px sans-serif' }}>
        <div style={at(100, 100, 600, 60)}>
          {cue.words.map((word, index) => (
            <span key={index} style={{ position: 'relative', top: index * 6, marginRight: 40 }}>{word}</span>
          ))}
        </div>
        <div style={{ ...at(100, 200, 300, 60), color: 'transparent', backgroundClip: 'text',
          backgroundImage: 'linear-gradient(90deg, ' + part('shine')('from') + ', #00f)' }}>Shine</div>
      </div>
      <svg style={at(0, 300, 1000, 700)} viewBox="0 0 1000 700">
        <defs>
          <clipPath id="half"><rect width="100" height="700" transform="translate(100 0)" /></clipPath>
          <linearGradient id="sky"><stop stopColor={part('sky')('color')} /></linearGradient>
        </defs>
        <rect x="100" y="0" width="400" height="100" fill={part('bar')('color')} clipPath="url(#half)" />
        <circle cx="700" cy="50" r="10" fill="url(#sky)" />
      </svg>
      <div id="move" style={{ ...at(frame * 10, 900, 10, 10),
        background: interpolateColors(frame, [0, 10], ['red', 'hsl(240 100% 50%)']) }} />
    </>
  )
}
`
/**
 * Starts at 1, not 0, so that a length wrongly taken from `end` alone would show: the right one is
 * 2 seconds, or 60 frames. 'go' comes twice and 'abab' holds 'ab' twice, to make the texts hard to
 * tell apart.
 */
const cue = { id: 'a_1', class: 'a', start: 1, end: 3, words: ['go', 'no', 'go', 'abab'] }
const colors = { words: '#111111', shine: '#222222', sky: '#333333', bar: '#444444' }
const part = (color: string, property = 'color') => ({ styles: { [property]: color } })
/**
 * The token names a font file that is never written, so the page has something missing to report.
 * Each part has a colour of its own.
 */
const template = {
  canvas: { width: 1000, height: 1000, fps: 30 },
  tokens: { lost: { value: 'Lost', file: 'fonts/lost.ttf' } },
  parts: {
    words: part(colors.words),
    shine: part(colors.shine, 'from'),
    sky: part(colors.sky),
    bar: part(colors.bar),
  },
}

let root: string
let pages: Awaited<ReturnType<typeof startEffectPages>>
let id: string
beforeAll(async () => {
  root = mkdtempSync(join(tmpdir(), 'pages-'))
  const effect = newEffect(root, 'Parts', { kind: 'new' })
  id = effect.id
  writeFileSync(join(effect.dir, 'src', 'Effect.tsx'), EFFECT)
  writeFileSync(join(effect.dir, 'template.json'), JSON.stringify(template))
  // The build comes before serving, because the pages load what it writes. If it fails, the
  // expectation stops here and no test runs against half an effect.
  expect(await createEffectBuild(repoDir).buildEffectFolder(effect.dir, id)).toEqual({ ok: true, errors: [] })
  pages = await startEffectPages()
  pages.serve(id, effect.dir)
})
afterAll(async () => {
  await pages.close()
  rmSync(root, { recursive: true })
})

/** A page that frames the effect and keeps what it hears from it. */
async function host({ origin = '', query = '', width = 500, height = 500 } = {}): Promise<EffectPage> {
  // Each call replaces what '/host' serves. `until` looks up to 6000 times, 10 ms apart, so about
  // a minute, and its error lists what was heard; `hear` can skip the messages before a given
  // index. With an empty `origin` the frame shares the host's origin, so tests may also reach into
  // `frames[0]`.
  pages.servePage(
    '/host',
    `<body style="margin:0"><script>
      const heard = []
      addEventListener('message', event => heard.push(event.data))
      const tell = data => frames[0].postMessage(data, '*')
      const until = async test => {
        for (let tries = 0; tries < 6000; tries++) {
          const found = test()
          if (found) return found
          await new Promise(resolve => setTimeout(resolve, 10))
        }
        throw new Error('waited in vain, heard ' + JSON.stringify(heard))
      }
      const hear = (type, from = 0) => until(() => heard.slice(from).find(data => data.type === type))
    </script><iframe src="${origin}/${id}/live/index.html?${query}" width="${width}" height="${height}"
      style="border:0"></iframe>`,
  )
  const page = await pages.open('/host', width, height)
  // A message posted before the effect listens would be lost, so no test gets its page until the
  // effect has said it is ready.
  await page.evaluate(`hear('sceneforge-ready')`)
  return page
}
const say = (message: object) => `tell(${JSON.stringify(message)})`
/**
 * True once the effect has mounted its player, which needs a cue first.
 */
const showing = `until(() => frames[0].__lq?.player.current)`

test('an effect hears the page around it, and not an effect beside it', async () => {
  const page = await host({ query: 'export' })
  const told = (id: string) =>
    `postMessage(${JSON.stringify({ type: 'sceneforge-cue', cue: { ...cue, id } })}, '*')`
  // `eval` runs the call inside the second iframe, which makes that frame the sender; the same
  // call made here directly comes from the page around the effect. The foreign cue is posted
  // first, and the set notes which cue the effect holds as messages arrive, so a 'theirs' that was
  // accepted would stay visible in it.
  await page.evaluate(`window.shown = new Set()
    const beside = document.body.appendChild(document.createElement('iframe'))
    beside.contentWindow.eval(${JSON.stringify(`parent.frames[0].${told('theirs')}`)})
    frames[0].addEventListener('message', () => shown.add(frames[0].__lq?.cue.id))
    frames[0].${told('ours')}`)
  await page.evaluate(`until(() => shown.has('ours'))`)
  expect(await page.evaluate('[...shown]')).toEqual(['ours'])
  await page.close()
})

test('a page without cues waits for one, tells what is missing and draws all the same', async () => {
  const page = await host({ query: 'export' })
  expect(await page.evaluate(`hear('sceneforge-error').then(data => data.message)`)).toMatch(
    /^font: fonts\/lost.ttf: /,
  )
  // No cue has come yet, so nothing is mounted, although the missing token font has already been
  // told.
  expect(await page.evaluate('frames[0].__lq')).toBeUndefined()
  await page.evaluate(say({ type: 'sceneforge-cue', cue }))
  await page.evaluate(showing)
  // This font is declared in the effect's own markup, so it can be missed only after a cue has
  // been drawn.
  await page.evaluate(`until(() => heard.some(data => data.message === 'font: Gone Sans'))`)
  const facts = `(({ cue, fps, frames, width, player }) => [cue.id, fps, frames, width, player.current.isPlaying()])(frames[0].__lq)`
  // From 1 to 3 seconds at 30 frames a second makes 60 frames. With `export` in the address the
  // player stands still until it is told where to go.
  expect(await page.evaluate(facts)).toEqual(['a_1', 30, 60, 1000, false])
  // Colours are those of the browser; the seek is drawn when it returns.
  const moved = `(frames[0].__lq.player.current.seekTo(5),
    (({ left, backgroundColor }) => [left, backgroundColor])(frames[0].document.getElementById('move').style))`
  // At frame 5 the box is at 5 times 10 pixels, and its colour is halfway from red to blue: 127.5
  // rounds to 128. Both are read in the same expression as the seek, with no wait between.
  expect(await page.evaluate(moved)).toEqual(['50px', 'rgb(128, 0, 128)'])
  // The next cue mends what a broken one left empty.
  const before = await page.evaluate('heard.length')
  await page.evaluate(say({ type: 'sceneforge-cue', cue: { ...cue, broken: true } }))
  // Counting from `before` leaves out the font errors that were heard earlier.
  expect(await page.evaluate(`hear('sceneforge-error', ${before}).then(data => data.message)`)).toContain(
    'cannot draw a_1',
  )
  await page.evaluate(say({ type: 'sceneforge-cue', cue: { ...cue, end: 1.01 } }))
  // A hundredth of a second is 0.3 of a frame, yet the cue still gets one whole frame.
  expect(
    await page.evaluate(`until(() => frames[0].document.getElementById('move') && frames[0].__lq.frames)`),
  ).toBe(1)
  await page.close()
})

test('a font that the effect itself declares is told when it does not come', async () => {
  const page = await host({})
  const before = await page.evaluate('heard.length')
  // Browsers fetch a declared font only when some text uses it, hence the paragraph with a single
  // letter. The message is to name the file alone, without the path before it.
  const text = `<style>@font-face { font-family: Late; src: url(../public/gone.ttf) }</style><p style="font-family: Late">a`
  await page.evaluate(`frames[0].document.body.insertAdjacentHTML('beforeend', ${JSON.stringify(text)})`)
  const told = `until(() => heard.slice(${before}).find(({ message }) => message?.startsWith('font: gone.ttf: ')))`
  expect(await page.evaluate(`${told}.then(data => data.type)`)).toBe('sceneforge-error')
  await page.close()
})

test('the player follows the clock of the page around it, centred above its controls', async () => {
  // The width of 500 makes a square player of 500, so the height of 692 leaves 192 to share out.
  const page = await host({ height: 692 })
  await page.evaluate(say({ type: 'sceneforge-cue', cue }))
  // Without `export` the effect plays by itself. It must be seen playing first, or the standing
  // still checked below would prove nothing about the clock.
  await page.evaluate(`${showing}.then(() => until(() => frames[0].__lq.player.current.isPlaying()))`)
  // Tells the effect a time in seconds and waits until it shows that frame and has stopped.
  const frameAt = (seconds: number, frame: number) =>
    page.evaluate(`${say({ type: 'lumaquill-time', time: seconds })}, until(() =>
      frames[0].__lq.player.current.getCurrentFrame() === ${frame} && !frames[0].__lq.player.current.isPlaying())`)
  await frameAt(0.5, 15)
  await frameAt(29 / 30, 29) // a frame's own time, which times 30 is a little less than 29
  // 99 seconds is far past the end of the cue, so the last of the 60 frames, number 59, is held.
  await frameAt(99, 59)
  const box = `(({ x, y, width, height }) => [x, y, width, height])(
    frames[0].document.querySelector('.__remotion-player').getBoundingClientRect())`
  // (692 - 500) / 2 = 96 above the player; after the frame grows to 1192, (1192 - 500) / 2 = 346.
  expect(await page.evaluate(box)).toEqual([0, 96, 500, 500])
  // Two animation frames give the new height time to be laid out before the box is measured again.
  await page.evaluate(`new Promise(resolve => {
    document.querySelector('iframe').height = 1192
    requestAnimationFrame(() => requestAnimationFrame(resolve))
  })`)
  expect(await page.evaluate(box)).toEqual([0, 346, 500, 500])
  await page.close()
})

/**
 * A colour for each index, which sits in the middle byte: `dyed(1)` is '#FE01FD'. So no two styles
 * of the job share one.
 */
const dyed = (index: number) => `#FE${index.toString(16).padStart(2, '0').toUpperCase()}FD`
/**
 * One question about what lies where, to which tests add an id and either a point or places to
 * keep. The fifth style names a part that the template doesn't have, which must not disturb the
 * others. Both 'go' entries have the same text and are told apart by their order alone.
 */
const job = {
  type: 'lumaquill-pick',
  now: 0,
  original: cue,
  styles: [
    { part: 'words', property: 'color', value: dyed(0) },
    { part: 'shine', property: 'from', value: dyed(1) },
    { part: 'sky', property: 'color', value: dyed(2) },
    { part: 'bar', property: 'color', value: dyed(3) },
    { part: 'gone', property: 'color', value: dyed(4) },
  ],
  places: ['part:words', 'part:shine', 'part:sky', 'part:bar'],
  texts: [
    { text: 'go', places: ['text:first'] },
    { text: 'no', places: ['text:no'] },
    { text: 'go', places: ['text:second'] },
    { text: 'ab', places: ['text:ab'] },
  ],
}
/**
 * The boxes are in shares of the canvas, from 0 to 1, not in pixels.
 */
type Picked = {
  id: number
  picks: { places: string[]; boxes: { x: number; y: number; w: number; h: number }[] }[]
}

test('a click finds the parts under it', async () => {
  // The frame is loaded by the server's full address, and this test uses messages alone: nothing
  // in it reads the effect's window or document.
  const page = await host({ origin: pages.address, query: 'export' })
  await page.evaluate(say({ type: 'sceneforge-cue', cue }))
  let asked = 0
  const pick = async (more: object) => {
    asked++
    // Answers are matched by id, so one left from an earlier question can't be taken for this one.
    const answer = `until(() => heard.find(data => data.type === 'lumaquill-picked' && data.id === ${asked}))`
    return ((await page.evaluate(`${say({ ...job, id: asked, ...more })}, ${answer}`)) as Picked).picks
  }
  // Takes points in the pixels of the 1000 by 1000 canvas and sends them as shares, so the frame's
  // real width of 500 doesn't matter.
  const placesAt = async (x: number, y: number) =>
    (await pick({ x: x / 1000, y: y / 1000 })).map(({ places }) => places.join(' '))

  expect(await placesAt(110, 130)).toEqual(['part:words text:first'])
  expect(await placesAt(320, 150)).toEqual(['part:words text:second'])
  expect(await placesAt(440, 150)).toEqual(['part:words text:ab']) // drawn twice by a text "ab"
  // The letters themselves are transparent here; what is seen is the gradient behind them, and the
  // part has to be found through that.
  expect(await placesAt(120, 230)).toEqual(['part:shine'])
  // The drawing starts at 300, so the bar lies from 300 to 400 down and from 100 to 500 across, of
  // which the clip path leaves 100 to 200.
  expect(await placesAt(150, 350)).toEqual(['part:bar'])
  expect(await placesAt(350, 350)).toEqual([]) // there the bar is clipped away
  // The circle's centre is at 700, 350 and its radius is 10, so this point is 5 beyond its edge.
  expect(await placesAt(715, 350)).toEqual(['part:sky']) // beside a thing too small to hit
  // Asked without a point: the answer tells where the kept places are.
  const [bar] = await pick({ keep: [['part:bar']] })
  expect(bar!.boxes).toHaveLength(1)
  const { x, y, w, h } = bar!.boxes[0]!
  // In percent of the canvas: 10 from the left, 30 from the top, 10 wide and 10 high. The width is
  // that of the clipped bar, 100 pixels, not the 400 it is drawn with.
  expect([x, y, w, h].map(share => Math.round(share * 100))).toEqual([10, 30, 10, 10])
  await page.close()
})

test('of quick questions the newest is answered, and the effect is as before', async () => {
  const page = await host({ query: 'export' })
  await page.evaluate(say({ type: 'sceneforge-cue', cue }))
  await page.evaluate(showing)
  // The point falls on the visible piece of the bar. The question brings other words than the cue
  // on show, so a cue that wasn't put back would be noticed.
  const ask = (askId: number) =>
    say({ ...job, id: askId, cue: { ...cue, words: ['dyed'] }, x: 0.15, y: 0.35 })
  // Three questions leave in one expression, before the effect can answer any. The fourth is sent
  // after an answer has come, to show that dropping the older ones didn't block later ones.
  await page.evaluate(`${ask(1)}, ${ask(2)}, ${ask(3)}, hear('lumaquill-picked')`)
  await page.evaluate(`${ask(4)}, until(() => heard.find(data => data.id === 4))`)
  expect(
    await page.evaluate(`heard.filter(data => data.type === 'lumaquill-picked').map(data => data.id)`),
  ).toEqual([3, 4])
  // Finding the parts changes colours and cue for a while; both must be back to what they were.
  expect(await page.evaluate('[frames[0].__lqTemplate.parts, frames[0].__lq.cue]')).toEqual([
    template.parts,
    cue,
  ])
  // The bar's ring is all that is to be seen.
  const seen = `[...frames[0].document.querySelectorAll('[data-lq-pick]')].map(element => element.tagName)`
  // SVG elements give their tag name in small letters, HTML ones in capitals, so a marked word
  // would read 'SPAN' here.
  expect(await page.evaluate(seen)).toEqual(['rect'])
  const visible = `[...frames[0].document.querySelectorAll('span, rect')]
    .filter(element => frames[0].getComputedStyle(element).visibility === 'visible').map(element => element.tagName)`
  expect(await page.evaluate(visible)).toEqual(['rect', 'rect']) // its clip path's shape is the other
  // An effect that cannot be drawn answers nothing, and clears the ring.
  await page.evaluate(
    `${say({ ...job, id: 5, cue: { ...cue, broken: true } })}, until(() => heard.find(data => data.id === 5))`,
  )
  expect(await page.evaluate('heard.find(data => data.id === 5).picks')).toEqual([])
  expect(await page.evaluate(seen)).toEqual([])
  // The template's own colours are back even though the drawing threw in between.
  expect(await page.evaluate('frames[0].__lqTemplate.parts')).toEqual(template.parts)
  await page.close()
})
