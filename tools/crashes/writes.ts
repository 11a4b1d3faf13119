// The kinds of writes that the crash test cuts short. To add one, describe it here: what it does in the application,
// and what the member has once it is done. The moments within it are found by themselves.

import { cpSync } from 'node:fs'
import { join } from 'node:path'
import type { Bridge } from '../../desktop/bridge/contract'
import type { DrivenApp, DrivenPage } from '../drive'
import { type Belongings, whatIsIn } from './belongings'
import type { ExactMoment } from './crashing'

declare const lumaquill: Bridge

export type Round = {
  app: DrivenApp
  home: string
  /** What the member has now. */
  had: Belongings
  /** A short film outside of the projects. */
  film: string
  /** Another number each time, for names and texts that are new. */
  turn: number
}
export type Write = {
  /** Fails when the core ends under it. */
  act: () => Promise<unknown>
  /** What the member has afterwards. Until then it is exactly what it was: nothing between the two is right. */
  after: Belongings
}
export type Kind = {
  begin: (round: Round) => Write
  /** The moments that `npm test` tries, by how their names begin: `tools/crash.ts --moments` tells them. */
  weakAt: ExactMoment[]
}

const before = (moment: string): ExactMoment => ({ moment, isHalf: false })

/** Each finds two projects at least, and one effect. */
export const kinds: Record<string, Kind> = {
  'a video comes in': {
    begin({ app, had, film, turn }) {
      const name = `Beach ${turn}`
      const file = join(film, '..', `${name}.mp4`)
      cpSync(film, file)
      const video = `source/${name}.mp4`
      return {
        act: () => app.page.evaluate(file => lumaquill.importVideos('get', [file]), file),
        after: {
          ...had,
          [`Plumcast/${name}/project.json`]: JSON.stringify({ lumaquill: 1, hub: 'get', video, group: '' }),
          [`Plumcast/${name}/${video}`]: whatIsIn(film),
        },
      }
    },
    weakAt: [before('rename Plumcast/.*.part to Plumcast/Beach')],
  },
  'a project is deleted': {
    begin({ app, had }) {
      const name = projectsIn(had).at(-1)!
      return {
        act: async () => app.page.evaluate(id => lumaquill.forget(id), await idOf(app.page, name)),
        after: moved(had, `Plumcast/${name}/`, null),
      }
    },
    weakAt: [before('rename Plumcast/')], // to the trash
  },
  'a project gets another name': {
    begin({ app, had, turn }) {
      const [name = ''] = projectsIn(had)
      const next = `Trip ${turn}`
      return {
        act: async () =>
          app.page.evaluate(
            (id, next) => lumaquill.renameProject(id, next),
            await idOf(app.page, name),
            next,
          ),
        after: moved(had, `Plumcast/${name}/`, `Plumcast/${next}/`),
      }
    },
    weakAt: [before('rename projects.json.part to projects.json')],
  },
  'the projects folder moves': movedTo('Work', 'rename Plumcast to'),
  'the projects folder moves to another disk': movedTo('Other disk', 'write prefs.json.part'),
}

function movedTo(place: string, weakAt: string): Kind {
  return {
    begin: ({ app, home, had, turn }) => ({
      async act() {
        await app.answerDialog([join(home, place, `Films ${turn}`)])
        await app.page.evaluate(() => lumaquill.moveProjectsRoot())
      },
      after: had,
    }),
    weakAt: [before(weakAt)],
  }
}

/** The names of the projects, in the order of their folders. */
const projectsIn = (had: Belongings) => [
  ...new Set(Object.keys(had).flatMap(path => /^Plumcast\/([^/]+)\//.exec(path)?.[1] ?? [])),
]

const idOf = (page: DrivenPage, name: string) =>
  page.evaluate(async name => {
    const local = Object.entries(await lumaquill.localProjects())
    return local.find(([, { dir }]) => dir?.endsWith(`/${name}`))![0]
  }, name)

/** What is there once a folder has another path, or is gone. */
const moved = (had: Belongings, from: string, to: string | null): Belongings =>
  Object.fromEntries(
    Object.entries(had).flatMap(([path, holds]) => {
      if (!path.startsWith(from)) return [[path, holds]]
      return to === null ? [] : [[to + path.slice(from.length), holds]]
    }),
  )
