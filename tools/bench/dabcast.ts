/*
 * Measures how long the page takes to redraw after a click in a talk of 1,500 lines, compared with
 * the length of one frame. Three kinds of change are turned into rows that share one preparation:
 * start a server and the application, import a drawn video with a subtitle file, and wait for the
 * lines. The clicks are source text that the page evaluates.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startDevserver } from '../../devserver/start'
import { srtTime } from '../../shared/subtitles'
import { type BenchRows, FRAME_MS, redrawMs } from '../benchRow'
import { freshHome, startApp } from '../drive'
import { drawPlainVideo } from '../sampleVideo'
import { signedInEnvironment } from '../signedIn'

const LINES = 1500
/**
 * Keeps the video short: 1,500 lines of 0.01 s make 15 s.
 */
const LINE_SECONDS = 0.01

/**
 * The id may close the quote and go on as code. Two of the rows do so, to choose by count % 2 and
 * change something on every click.
 */
const press = (uiId: string) => `document.querySelector('[data-ui-id="${uiId}"]').click()`

export const rows: BenchRows = [
  { name: "open and close a line's styles", work: press('style-L07') },
  {
    name: 'change the style of all captions',
    before: press('regular-style'),
    work: press("regular-option-plain-' + ['studio', 'street'][count % 2] + '#caption"),
  },
  { name: 'show only some lines', work: press("filter-' + ['all', 'regular'][count % 2] + '") },
].map(({ name, before, work }) => async () => {
  const home = freshHome()
  const server = await startDevserver({ port: 0, dataDir: join(home, 'server'), workMs: 0 })
  const app = await startApp({ home, env: signedInEnvironment(server) })
  const { page } = app
  const [video, subtitles] = [join(home, 'Talk.mp4'), join(home, 'Talk.srt')]
  await drawPlainVideo(video, LINES * LINE_SECONDS, { width: 160, height: 90 })
  const cues = Array.from({ length: LINES }, (_, index) => {
    const times = [index, index + 1].map(at => srtTime(at * LINE_SECONDS)).join(' --> ')
    // Every third line has the same words, the others contain their own number.
    return `${index + 1}\n${times}\nThis is line ${index % 3 === 0 ? 'number' : index} of a long talk\n`
  })
  writeFileSync(subtitles, cues.join('\n'))
  await page.click('hub-add')
  await page.drop('project-import', [video])
  await app.answerDialog([subtitles])
  await page.click('run-subtitles')
  await page.waitFor(`document.querySelector('[data-ui-id="line-L07"]') !== null`, 'the lines')
  // Opens what the work will click on. A control that is not there gives null, and the click would
  // throw.
  if (before) await page.evaluate(before)
  return {
    name: `a talk of ${LINES} lines: ${name}`,
    unit: 'ms',
    ours: () => page.evaluate<number, []>(redrawMs(work)),
    against: { name: 'one frame', measure: async () => FRAME_MS },
    rounds: 15,
    async close() {
      await app.close()
      await server.close()
    },
  }
})
