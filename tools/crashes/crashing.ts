// Ends the core in the middle of its writes, starts it again, and compares all that the member had.

import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import type { Bridge } from '../../desktop/bridge/contract'
import { startDevserver } from '../../devserver/start'
import { repoDir } from '../build'
import { placeDemoEffects } from '../demoEffects'
import { type DrivenApp, freshHome, removeHome, startApp } from '../drive'
import { signedInEnvironment } from '../signedIn'
import { type Belongings, belongingsOf, differences } from './belongings'
import { type ExactMoment, kinds } from './writes'

/**
 * Exists in the page, so it is used only within functions handed to `page.evaluate` or
 * `page.waitFor`.
 */
declare const lumaquill: Bridge

/** When the core ends: exactly there, or some time after the write began. */
export type Moment = ExactMoment | { afterMs: number }

/**
 * A class of its own, so that a caller can count a loss and go on, yet pass any other failure on.
 */
export class Loss extends Error {
  constructor(differences: string[]) {
    super(`The member has neither what was there before nor what was to come:\n${differences.join('\n')}`)
  }
}

/**
 * How long `settled` goes on comparing before a difference that stays counts as a loss.
 */
const SETTLE_MS = 60_000

/** A member with a few projects and an effect, whose core can be ended at any moment. */
export async function openCrashes() {
  const home = freshHome()
  const server = await startDevserver({ port: 0, dataDir: join(home, '.server'), workMs: 0 })
  async function clear() {
    await server.close()
    removeHome(home)
  }
  // When the start fails nobody gets a `close` to call, so the server and the home folder are
  // cleared here.
  const crashes = await startCrashing(home, signedInEnvironment(server)).catch(async error => {
    await clear()
    throw error
  })
  return {
    ...crashes,
    async close() {
      await crashes.close()
      await clear()
    },
  }
}
export type Crashes = Awaited<ReturnType<typeof openCrashes>>

export async function withCrashes(road: (crashes: Crashes) => Promise<void>) {
  const crashes = await openCrashes()
  try {
    await road(crashes)
  } finally {
    await crashes.close()
  }
}

async function startCrashing(home: string, env: Record<string, string>) {
  // The dot keeps the films, the order and the notes out of the belongings, which skip hidden
  // names in the home folder.
  const ownDir = join(home, '.crashes')
  const orderFile = join(ownDir, 'order.json')
  const notesFile = join(ownDir, 'notes')
  mkdirSync(ownDir)
  // The hook reads the order file anew at each change, so an order also reaches a core that is
  // already running.
  const start = () =>
    startApp({
      home,
      env: {
        ...env,
        NODE_OPTIONS: `--import ${pathToFileURL(join(repoDir, 'tools/crashes/stopCore.mjs'))}`,
        LUMAQUILL_CRASH_ORDER: orderFile,
      },
    })
  let app: DrivenApp = await start()
  let turn = 0
  const films = ['Sea', 'Town'].map(name => join(ownDir, `${name}.mp4`))
  for (const film of films) drawFilm(film)
  await placeEffect(app).catch(async error => {
    await app.close()
    throw error
  })

  /** Waits until the member has one of these. */
  async function settled(...allowed: Belongings[]) {
    const end = Date.now() + SETTLE_MS
    for (;;) {
      const has = await belongingsOf(app.page, home)
      // Keeps the shortest list, from the state that comes nearest: with `had` 3 paths off and
      // `after` 1 off, the loss tells the 1. An empty list is a match.
      const wrong = allowed
        .map(expected => differences(expected, has))
        .sort((a, b) => a.length - b.length)[0]!
      if (wrong.length === 0) return
      if (Date.now() > end) throw new Loss(wrong)
      await wait(100)
    }
  }

  async function begin(kind: string, order: object | null) {
    await fill(app, films)
    await kinds[kind]!.prepare?.({ app, film: films[0]! })
    const had = await belongingsOf(app.page, home)
    const write = await kinds[kind]!.begin({
      app,
      home,
      server: env.LUMAQUILL_SERVER!,
      had,
      film: films[0]!,
      turn: ++turn,
    })
    rmSync(notesFile, { force: true })
    // Written last, so that filling and preparing are not among the noted moments. The new id
    // makes the hook count from the start; with null there is no order, and the hook does nothing.
    if (order) writeFileSync(orderFile, JSON.stringify({ id: turn, notes: notesFile, ...order }))
    // Done when the belongings match `after`, not when the call returns: some writes go on after
    // it.
    const done = write.act().then(() => settled(write.after))
    return { had, after: write.after, done }
  }

  return {
    /** Lets a write come to its end, and answers the moments at which it could have been cut short. */
    async momentsOf(kind: string): Promise<ExactMoment[]> {
      // An order without a moment lets the hook note each change and end nothing.
      await (await begin(kind, {})).done
      rmSync(orderFile)
      const noted = readFileSync(notesFile, 'utf8').trim().split('\n')
      return noted.flatMap(line => {
        // Five lines of which two can be half give seven moments.
        const { moment, canBeHalf } = JSON.parse(line) as { moment: string; canBeHalf: boolean }
        return [{ moment, isHalf: false }, ...(canBeHalf ? [{ moment, isHalf: true }] : [])]
      })
    },
    /** Fails with a `Loss`. Answers whether the write was still under way when the core ended. */
    async crash(kind: string, at: Moment): Promise<boolean> {
      const { had, after, done } = await begin(kind, 'moment' in at ? at : null)
      // By time, a write that settles at 400 ms is over then, even if `afterMs` is 900.
      const isOver = 'afterMs' in at ? Promise.race([wait(at.afterMs), done]) : done
      const hasEnded = app.exited.then(() => true)
      const isCut = await Promise.race([
        hasEnded,
        isOver.then(
          () => false,
          async error => {
            // The call may fail because the core died, before its exit is noticed. The exit gets 5
            // seconds to show; without it the error is a real one.
            if (await Promise.race([hasEnded, wait(5000, false)])) return true
            throw error
          },
        ),
      ])
      // Left in place, the order would reach the next core too, which could then end at the same
      // moment.
      rmSync(orderFile, { force: true })
      await app.kill()
      app = await start()
      // Both whole states are right, the one before the write and the one after it.
      await settled(had, after)
      return isCut
    },
    // Reads `app` when called, since each crash puts a new one in its place.
    close: () => app.close(),
  }
}

const drawFilm = (file: string) =>
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=d=1:s=160x90:r=10', file])

async function placeEffect({ page }: DrivenApp) {
  await page.waitFor(`document.querySelector('[data-ui-id="places"]') !== null`, 'the signed-in page')
  const [, ...others] = placeDemoEffects(await page.evaluate(() => lumaquill.projectsRoot()))
  // Leaves the first of the demo effects alone in the library.
  for (const folder of others) rmSync(folder, { recursive: true })
  await page.waitFor(async () => (await lumaquill.galleryEffects('en'))[0]?.stills.length, 'the first effect')
}

/** Brings films in as projects where there are fewer. Each project has a note. */
async function fill(app: DrivenApp, films: string[]) {
  const { page } = app
  const count = await page.evaluate(async () => {
    const ids = Object.keys(await lumaquill.localProjects())
    for (const id of ids) if (!(await lumaquill.projectDoc(id))) await lumaquill.saveProjectDoc(id, 'A note')
    return ids.length
  })
  if (count >= films.length) return
  // Brings in all films, even if only one project is missing: one project and two films make
  // three. The call at the end then finds enough, and gives the new ones their notes.
  await page.evaluate(films => lumaquill.importVideos('get', films), films)
  await page.waitFor(async () => {
    const projects = Object.values(await lumaquill.localProjects())
    return projects.every(({ dir, fileName, pending }) => dir && fileName && !pending)
  }, 'the first projects')
  await fill(app, films)
}
