import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { probe } from '../desktop/main/media/probe'
import type { DrivenApp } from '../tools/drive'
import { withSignedInApp } from '../tools/signedIn'
import { placeClaude } from './placeClaude'

/** A title that comes and goes, on a bar that reaches far beyond it. */
function drawVideo(file: string) {
  const shown = `enable='between(t,0.4,1.6)'`
  const bar = `drawbox=x=30:y=110:w=440:h=50:color=0xa02030:t=fill:${shown}`
  const title = `drawtext=text=SALE:fontsize=32:fontcolor=yellow:x=46:y=124:${shown}`
  const source = ['-f', 'lavfi', '-i', 'color=0x205080:s=480x180:d=2:r=15']
  execFileSync('ffmpeg', ['-v', 'error', ...source, '-vf', `${bar},${title}`, '-pix_fmt', 'yuv420p', file])
}

const has = (uiId: string) => `(document.querySelector('[data-ui-id="${uiId}"]') !== null)`
/** An effect takes longer to make than `waitFor` waits. */
async function until(page: DrivenApp['page'], code: string) {
  while (!(await page.evaluate(code))) await wait(200)
}

async function extract({ page, userDataDir }: DrivenApp) {
  const file = join(userDataDir, 'Sale.mp4')
  drawVideo(file)
  await page.click('hub-get')
  await page.drop('project-import', [file])
  await page.click('run-get')
  // Over in a moment on a quick machine.
  await page.evaluate(`new MutationObserver(() => {
    window.sawArt ||= ${has('extracting-art')} && ${has('run-progress')}
  }).observe(document, { childList: true, subtree: true })`)
  await page.click('seg-extract')
  await until(page, has('get-result'))
}

test('an extracted title becomes an effect that plays beside its video', () =>
  withSignedInApp(async app => {
    const { page } = app
    await extract(app)
    await until(page, has('done'))
    expect(await page.evaluate('window.sawArt')).toBe(true)
    expect(await page.text('done')).toContain('The effect is extracted')

    const drawn = await page.waitFor<string>(
      `document.querySelector('[data-ui-id="get-library-effect"] iframe')?.src`,
      'the effect over the checkerboard',
    )
    expect(drawn).toMatch(/\/[0-9a-f]{10}\/live\/index\.html\?v=/)
    expect(await page.text('[data-ui-id="prop-line:text"]')).toContain('SALE')
    await page.click('made-open')
    await page.waitFor(has('gallery-details'), 'the effect in My Effects')

    // The server's run of the make has no row beside the task's own.
    await page.click('exports')
    const kinds = () =>
      page.evaluate(() =>
        [...document.querySelectorAll('[data-ui-id="tasks"] li')].map(
          row => `${row.getAttribute('data-ui-id')}: ${row.querySelector('p')?.title.split(' · ').at(-1)}`,
        ),
      )
    await expect.poll(kinds).toEqual(['task-done: Make into effect', 'task-done: Reelcast: find effects'])
    await page.click('export-task-open')
    await page.waitFor(has('gallery-details'), 'the effect of the task')
    await expect.poll(() => page.errors).toEqual([])
  }))

test('the AI of the own computer answers the chat and makes effects once it is switched on', () =>
  withSignedInApp(
    async app => {
      const { page } = app
      placeClaude(app.userDataDir)
      await page.click('hub-settings')
      await page.click('settings-local-ai')
      await page.click('settings-local-ai')
      await page.waitFor(
        `${has('settings-local-ai')} && document.querySelector('[data-ui-id="settings-local-ai"]').dataset.state === 'checked'`,
        'the switch',
      )

      await extract(app)
      await until(page, has('done'))
      const library = join(await page.evaluate<string, []>('window.lumaquill.projectsRoot()'), 'Effects')
      const [made] = readdirSync(library).filter(name => !name.startsWith('.'))
      expect(readFileSync(join(library, made!, 'src/Effect.tsx'), 'utf8')).toContain('{cue.id}')
      await page.click('open-chat')
      await page.type(
        'chat-input',
        'plan:[{"tool":"list_files","input":{"path":"Effects"}},{"say":"There is {heard}"}]',
      )
      await page.press('Enter')
      await page.waitFor(has('chat-reply'), 'the answer')
      expect(await page.text('chat-reply')).toContain('There is Effects/')

      const effect = `Effects/${made}`
      const plan = [{ tool: 'export', input: { effect, format: 'video' } }, { say: 'Exported {heard}' }]
      await page.type('chat-input', `plan:${JSON.stringify(plan)}`)
      await page.press('Enter')
      const answer = await page.waitFor<string>(
        `document.querySelectorAll('[data-ui-id="chat-reply"]')[1]?.innerText`,
        'the second answer',
      )
      const [film, ...more] = readdirSync(join(library, made!, 'output'))
      expect(more).toEqual([])
      expect(answer).toContain(`"${effect}/output/${film}"`)
      expect((await probe(join(library, made!, 'output', film!))).picture).toMatchObject({
        codec: 'prores',
        pixelFormat: expect.stringMatching(/^yuva/),
      })
      await expect.poll(() => page.errors).toEqual([])
    },
    { member: 'ada' },
  ))
