// `npm run demo`: the whole road of a video through the real application, on a sample that is drawn for it or on the
// video named as argument; `npm run demo -- --picture` that of a picture, as the name of one does. It leaves what came of it in a folder and touches nothing of the member's own.

import { cpSync, existsSync, mkdirSync, readdirSync, rmdirSync, writeFileSync } from 'node:fs'
import { basename, extname, join, relative, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { probe } from '../desktop/main/media/probe'
import { effectsDir } from '../desktop/main/projects/projectFolders'
import { startDevserver } from '../devserver/start'
import { PICTURE_FILE } from '../shared/pictureTypes'
import { srtTime } from '../shared/subtitles'
import { buildAll, repoDir } from './build'
import { type DrivenApp, freshHome, removeHome, startApp } from './drive'
import { openSamples } from './samplePictures'
import { drawPlainVideo, drawSampleVideo, drawTalkVideo } from './sampleVideo'
import { seedEffects } from './seedEffects'
import { signedInEnvironment } from './signedIn'

const MOST_MINUTES = 20

const args = process.argv.slice(2)
/**
 * The first argument without leading dashes is the file, so options may stand before or after it.
 */
const videoArgument = args.find(arg => !arg.startsWith('--'))
const hasScreen = process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
/** The road of a spoken video: its words become captions and effects. */
const isTalk = args.includes('--talk')
/**
 * A named file decides by its name, and `--picture` then counts for nothing. When this is true the
 * picture road is taken even if `--talk` is given too.
 */
const isPicture = videoArgument ? PICTURE_FILE.test(videoArgument) : args.includes('--picture')
const isShown = hasScreen && !args.includes('--headless')

/**
 * Kept out here because several functions make their own `watching`: the road, `linesOf` and
 * `exportFilm` go on with one count, and no picture takes the name of an earlier one.
 */
let pictures = 0
let isStopped = false
async function step<Value>(
  what: string,
  work: () => Promise<Value>,
  told = (_value: Value) => '',
): Promise<Value> {
  // The line is printed after the work has succeeded, as in `   3.2 s  Built: nothing has
  // changed`. Work that throws prints nothing here and its error goes on to the caller; an empty
  // answer of `told` leaves out the colon.
  const startedMs = performance.now()
  const value = await work()
  const seconds = ((performance.now() - startedMs) / 1000).toFixed(1)
  console.log(`${seconds.padStart(6)} s  ${[what, told(value)].filter(Boolean).join(': ')}`)
  return value
}

async function demo(): Promise<void> {
  // Colons and the T of the ISO time become dashes, as a colon may not stand in a Windows file
  // name: `T09:30:05` ends as `-09-30-05`. The time is UTC.
  const outDir = join(repoDir, 'demo-output', new Date().toISOString().slice(0, 19).replace(/[T:]/g, '-'))
  mkdirSync(outDir, { recursive: true })
  const home = freshHome()
  // An interrupt reaches the application too; its end fails the step under way, and everything is cleared away.
  process.on('SIGINT', () => {
    // Having a listener keeps Node from ending at once on an interrupt, so the `finally` below
    // still gets its turn.
    isStopped = true
  })
  let app: DrivenApp | undefined
  await step('Built', buildAll, built => built.join(', ') || 'nothing has changed')
  // Port 0 lets the system pick a free one. The server's data lies within the home, so removing
  // the home at the end removes it too.
  const server = await startDevserver({ port: 0, dataDir: join(home, 'server') })
  try {
    const video = videoArgument
      ? resolve(videoArgument)
      : join(outDir, isPicture ? 'Poster.png' : isTalk ? 'Breakfast.mp4' : 'Pancakes.mp4')
    if (!videoArgument && isPicture)
      await step('Drew a picture', () => drawPoster(video, join(home, 'poster')))
    else if (!videoArgument)
      await step('Drew a video', () => (isTalk ? drawTalkVideo : drawSampleVideo)(video))
    else if (!existsSync(video)) throw new Error(`There is no ${video}`)
    if (isTalk) await step('Filled the collection of effects', () => seedEffects(server.address, () => {}))
    app = await step('Started and signed in', () => startSignedIn(home, signedInEnvironment(server)))
    await (isPicture ? pictureRoad : isTalk ? talkRoad : road)(app, video, outDir)
    if (app.page.errors.length > 0) console.log(`\nThe page reported:\n${app.page.errors.join('\n')}`)
    console.log(`\nEverything is in ${relative(process.cwd(), outDir) || outDir}`)
  } finally {
    // The application goes before the server it talks to, and the home last, since both were given
    // it to work in.
    await app?.close()
    await server.close()
    removeHome(home)
    if (readdirSync(outDir).length === 0) rmdirSync(outDir)
  }
}

async function drawPoster(file: string, workDir: string) {
  const samples = await openSamples()
  try {
    mkdirSync(workDir, { recursive: true })
    cpSync((await samples.draw('quill', workDir)).file, file)
  } finally {
    await samples.close()
  }
}

async function startSignedIn(home: string, env: Record<string, string>): Promise<DrivenApp> {
  const { DISPLAY = '', WAYLAND_DISPLAY = '' } = process.env
  const screen = { LUMAQUILL_HEADLESS: '', LUMAQUILL_DRIVE: '1', DISPLAY, WAYLAND_DISPLAY }
  const app = await startApp({ home, env: { ...env, ...(isShown && screen) } })
  // Without a window the page gets a fixed size and theme, so that the pictures of different runs
  // can be compared.
  if (!isShown) await app.page.look({ widthPx: 1280, heightPx: 800, theme: 'light' })
  await app.page.waitFor(has('places'), 'the signed-in page')
  return app
}

/**
 * Answers code for the page, not a result, so that conditions can be put together as text with
 * `||`, `&&` and `!`. The outer parentheses keep the comparison whole behind a `!`.
 */
const has = (uiId: string) => `(document.querySelector('[data-ui-id="${uiId}"]') !== null)`

/** What every road needs of the page. */
function watching({ page }: DrivenApp, outDir: string) {
  return {
    picture: (name: string) => page.screenshot(join(outDir, `${++pictures} ${name}.png`)),
    /** For work that takes as long as it takes. */
    async until(code: string, what: string) {
      // The page is looked at before the clock, so a condition that holds at last is accepted even
      // after the end. The end is 20 × 60,000 = 1,200,000 ms away.
      const end = Date.now() + MOST_MINUTES * 60_000
      while (!(await page.evaluate(code))) {
        if (Date.now() > end) throw new Error(`Waited ${MOST_MINUTES} minutes for ${what}`)
        await wait(250)
      }
    },
  }
}

async function pictureRoad(app: DrivenApp, file: string, outDir: string) {
  const { page } = app
  const { picture, until } = watching(app, outDir)
  const card = (index: number) => `[data-ui-id="effect-${index}"] [data-ui-id="effect-pick"]`
  await step('Brought it in', async () => {
    await page.click('hub-pic')
    await page.drop('project-import', [file])
    await page.waitFor(has('run-get'), 'the picture')
  })
  await page.click('run-get')
  await step('Found its elements and made them into effects', async () => {
    await until(has('searching-art'), 'the search')
    await wait(2500)
    await picture('Looking for elements')
    // The search ends in one of two ways: with the button to see the result, or with the start
    // button back again, which means failure; the page's own words then become the error.
    await until(`${has('job-done-see')} || ${has('run-get')}`, 'the elements')
    if (await page.evaluate(has('run-get'))) throw new Error(await page.text('project-start'))
  })
  await wait(1500)
  await picture('Made')
  await page.click('job-done-see')
  await wait(4000) // the whole picture comes by itself

  const titles = await page.evaluate(() =>
    Array.from(
      document.querySelectorAll<HTMLElement>('[data-ui-id="effect-pick"]'),
      element => element.title,
    ),
  )
  // Ten spaces bring the titles under the text of the steps: six for the padded seconds and four
  // for ` s  `.
  console.log(`${' '.repeat(10)}${titles.join(', ')}`)
  let isTyped = false
  for (const [index, title] of titles.entries()) {
    await page.click(card(index))
    await wait(1000)
    // A title becomes part of a file name, so whatever is not a letter, a number or a space is
    // taken out.
    await picture(title.replace(/[^\p{L}\p{N} ]/gu, ''))
    // Words are typed into the first element that has a field for them; the other elements are
    // just shown and pictured.
    if (isTyped || !(await page.evaluate(has('pic-text')))) continue
    await step(`Typed other words in place of "${title}"`, async () => {
      await page.type('pic-text', 'HELLO')
      await wait(4000)
      if (await page.evaluate(has('pic-text-failed'))) throw new Error(await page.text('pic-text-failed'))
    })
    isTyped = true
  }
  await page.click('pic-show-all')
  await wait(5000) // the changed one plays, and loads first
  await picture('All elements')
  await step('Saved them to My Effects', async () => {
    await page.click('pic-select-all')
    await page.click('pic-save')
    await until(has('effect-saved-0'), 'the saved effects')
  })
  await page.click('hub-mine')
  await wait(2000)
  await picture('My Effects')
  const projectsRoot = await page.evaluate<string, []>('window.lumaquill.projectsRoot()')
  cpSync(effectsDir(projectsRoot), join(outDir, 'Effects'), { recursive: true })
}

async function talkRoad(app: DrivenApp, video: string, outDir: string) {
  const { page } = app
  const { picture, until } = watching(app, outDir)
  await step('Brought it in', () => bringToDabcast(app, video))
  const lines = await step(
    'Heard what is said and chose effects for it',
    async () => {
      await page.click('run-add')
      return linesOf(app, outDir)
    },
    asRows,
  )
  // `nth-of-type` counts from 1: the third line is opened, or the last when there are fewer, so
  // two lines give `Math.min(3, 2)` = 2.
  await page.click(`[data-ui-id="add-lines"] li:nth-of-type(${Math.min(3, lines.length)}) button`)
  await until(`${has('add-effect-overlay')} || ${has('add-preview')}`, 'a line over the video')
  await wait(1500)
  await picture('A line over the video')
  const film = await step('Exported the film', () => exportFilm(app, outDir))
  cpSync(film, join(outDir, basename(film)))
}

async function bringToDabcast({ page }: DrivenApp, video: string) {
  await page.click('hub-add')
  await page.drop('project-import', [video])
  await page.waitFor(has('run-add'), 'the project')
}

/** Each with its time and its style, once the run has ended. */
async function linesOf(app: DrivenApp, outDir: string): Promise<string[]> {
  const { page } = app
  // Waiting for the failure as well ends the wait soon after the run breaks, instead of after the
  // whole time allowed.
  await watching(app, outDir).until(`${has('add-lines')} || ${has('run-failure')}`, 'the lines')
  if (await page.evaluate(has('run-failure'))) throw new Error(await page.text('run-failure'))
  // The backslash is doubled because the code travels as text: the page gets `\s+`, which brings
  // the lines of an item into one row.
  return page.evaluate<string[], []>(
    `[...document.querySelectorAll('[data-ui-id="add-lines"] li')].map(line => line.innerText.replace(/\\s+/g, ' '))`,
  )
}
const asRows = (lines: string[]) => lines.map(line => `\n${' '.repeat(10)}${line}`).join('')

/** Answers where the film lies. */
async function exportFilm(app: DrivenApp, outDir: string): Promise<string> {
  const { page } = app
  const { picture, until } = watching(app, outDir)
  await page.click('export-menu')
  await page.click('export-mp4')
  // The note is awaited for success and failure alike; the button to show the film is what tells
  // success, and without it the note's text is the error.
  await until(has('export-note'), 'the film')
  if (!(await page.evaluate(has('export-show')))) throw new Error(await page.text('export-note'))
  await picture('Exported')
  return page.evaluate<string, []>(
    `window.lumaquill.exportsList().then(tasks => tasks.find(task => task.kind === 'project-mp4').path)`,
  )
}

async function road(app: DrivenApp, video: string, outDir: string) {
  const { page } = app
  const { picture, until } = watching(app, outDir)
  const titles = () =>
    page.evaluate(() =>
      Array.from(document.querySelectorAll<HTMLElement>('[data-ui-id="effect-pick"]'), card => card.title),
    )

  await step('Brought it in', async () => {
    await page.click('hub-get')
    await page.drop('project-import', [video])
    const refusal = has('project-import-skipped')
    // A refusal is waited for too, so that its reason reaches the console. If neither comes, the
    // error names the video and keeps the first one as its cause.
    await page.waitFor(`${has('run-get')} || ${refusal}`).catch(cause => {
      throw new Error(`No video was found in ${video}`, { cause })
    })
    if (await page.evaluate(refusal)) throw new Error(await page.text('project-import-skipped'))
  })
  await page.click('run-get')
  const found = await step(
    'Found effects',
    async () => {
      await until(has('searching-art'), 'the search')
      await wait(2500)
      await picture('Looking for effects')
      // The action must be there and the progress gone before the titles are read, as the later
      // steps count by `found`.
      await until(`${has('seg-action')} && !${has('run-progress')}`, 'what was found')
      if (await page.evaluate(has('run-failure'))) throw new Error(await page.text('run-failure'))
      return titles()
    },
    found => found.join(', ') || 'none',
  )
  await picture('Found')
  // Finding nothing ends the road early but without an error, so the exit code stays 0.
  if (found.length === 0) return

  // What people usually leave out is unticked; here everything is wanted.
  for (const [index] of found.entries()) {
    const tick = `effect-keep-${index}`
    const isOn = `document.querySelector('[data-ui-id="${tick}"]').ariaChecked === 'true'`
    // A click turns the tick over, so one that is already on must be left alone.
    if (!(await page.evaluate(isOn))) await page.click(tick)
  }
  await page.click('seg-extract')
  await step('Extracted them', () => until(has('get-result'), 'the result'))
  const made = await step(
    'Made them into effects',
    async () => {
      await until(has('extracting-art'), 'the first effect on its way')
      await wait(1500)
      await picture('Making effects')
      await until(has('done'), 'the made effects')
      await wait(1500)
      await picture('Made')
      return page.text('done-badge')
    },
    made => made.replace(/\s+/g, ' '),
  )

  await step('Played them beside the video', async () => {
    for (const [index, title] of found.entries()) {
      await page.click(`[data-ui-id="effect-${index}"] button`)
      await wait(1500)
      await picture(`Beside the video - ${title.replace(/[^\p{L}\p{N} ]/gu, '')}`)
    }
  })
  const projectsRoot = await page.evaluate<string, []>('window.lumaquill.projectsRoot()')
  const effects = effectsDir(projectsRoot)
  // `readdirSync` throws on a missing folder, so its existence is asked first. The text of the
  // badge goes into the error as the page's own account.
  if (!existsSync(effects) || readdirSync(effects).length === 0)
    throw new Error(`No effect was made: ${made}`)
  cpSync(effects, join(outDir, 'Effects'), { recursive: true })

  const plain = join(outDir, 'Another video.mp4')
  await step('Brought in another video with its subtitles', () =>
    bringAnother(app, plain, video, found.length),
  )
  await step('Put them on its lines', () => putOnLines(app, outDir), asRows)
  const film = await step('Exported the film', () => exportFilm(app, outDir))
  cpSync(film, join(outDir, `${basename(plain, extname(plain))} with effects.mp4`))
}

const OTHER_WORDS = ['Today we talk about breakfast', 'It tastes best when it is warm', 'And now enjoy it']
const LINE_SECONDS = 3

/** A video without any effects, of the same shape as the first, and so many lines for it. */
async function bringAnother(app: DrivenApp, video: string, first: string, count: number) {
  const subtitles = video.replace(/mp4$/, 'srt')
  const lines = Array.from({ length: count }, (_, index) => {
    // With 3 seconds a line, the second (index 1) runs from 3.4 to 6 s; the 0.4 s leaves a gap
    // after the line before.
    const times = [index * LINE_SECONDS + 0.4, (index + 1) * LINE_SECONDS].map(srtTime).join(' --> ')
    return `${index + 1}\n${times}\n${OTHER_WORDS[index % OTHER_WORDS.length]}\n`
  })
  // An entry ends in a line break and the join adds another, which makes the blank line that SRT
  // wants between entries.
  writeFileSync(subtitles, lines.join('\n'))
  // Half a second longer than the last line: three lines end at 9 s in a video of 9.5 s.
  await drawPlainVideo(video, count * LINE_SECONDS + 0.5, await probe(first))
  await bringToDabcast(app, video)
  await app.answerDialog([subtitles])
  await app.page.click('run-subtitles')
}

/** Titles and stickers get a line each, and a made caption draws the others. */
async function putOnLines(app: DrivenApp, outDir: string): Promise<string[]> {
  const { page } = app
  const { picture } = watching(app, outDir)
  const { length } = await linesOf(app, outDir)
  /** Opens a list of styles and answers its effects. The collection is empty here, so all are the member's own. */
  async function offered(button: string, list: string) {
    // The options are looked for in the whole page, not within `list`, so an earlier list must be
    // closed first; `choose` sees to that.
    await page.click(button)
    await page.waitFor(has(list))
    return page.evaluate<string[], []>(
      `[...document.querySelectorAll('[data-ui-id*="-option-fx:"]')].map(option => option.dataset.uiId)`,
    )
  }
  async function choose(option: string | undefined, list: string) {
    if (option) await page.click(`[data-ui-id="${option}"]`)
    await page.press('Escape')
    await page.waitFor(`!${has(list)}`)
  }

  // The first effect offered here becomes the regular style, which draws the lines that get no
  // effect of their own. It is undefined when none is offered.
  const [caption] = await offered('regular-style', 'regular-picker')
  await choose(caption, 'regular-picker')
  const used = new Set<string>()
  for (let number = 1; number <= length; number++) {
    const line = `[data-ui-id="add-lines"] li:nth-of-type(${number})`
    const effects = await offered(`${line} [data-ui-id^="style-"]`, 'style-picker')
    if (!caption && effects.length === 0) throw new Error('Dabcast offers none of the made effects')
    // No effect is used twice. With two effects and three lines, the first two lines take one each
    // and the third falls back to the regular style.
    const effect = effects.find(option => !used.has(option))
    if (number === 1) await wait(500).then(() => picture('Own effects to choose from'))
    await choose(effect ?? 'style-option-regular', 'style-picker')
    // A line in the regular style is opened only if a made caption draws it; otherwise there would
    // be no effect over the video to wait for, and the line is passed over.
    if (effect) used.add(effect)
    else if (!caption) continue
    await page.click(`${line} button`)
    await page.waitFor(has('add-effect-overlay'), 'the effect over the video')
    await wait(1200)
    await picture(`On line ${number}`)
  }
  return linesOf(app, outDir)
}

const exitCode = await demo().then(
  () => 0,
  error => {
    console.error(isStopped ? '\nStopped' : `\n${error instanceof Error ? error.message : error}`)
    return 1
  },
)
// After an interrupt the server's AI may still be waiting for an application that is gone.
process.exit(exitCode)
