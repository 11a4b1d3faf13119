// The kinds of writes that the crash test cuts short. To add one, describe it here: what it does in the application,
// and what the member has once it is done. The moments within it are found by themselves.

import type { Bridge } from '../../desktop/bridge/contract'
import type { DrivenPage } from '../drive'
import type { Belongings } from './belongings'
import type { ExactMoment } from './crashing'

declare const lumaquill: Bridge

export type Round = {
  page: DrivenPage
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
  /** The moments that `npm test` tries, by the names that `tools/crash.ts --moments` tells. */
  weakAt: ExactMoment[]
}

/** Each finds the projects "Sea" and "Town", or what earlier writes made of them, and one effect. */
export const kinds: Record<string, Kind> = {
  'a project gets another name': {
    begin({ page, had, turn }) {
      const [name = ''] = projectsIn(had)
      const next = `Trip ${turn}`
      return {
        act: async () =>
          page.evaluate((id, next) => lumaquill.renameProject(id, next), await idOf(page, name), next),
        after: moved(had, `Plumcast/${name}/`, `Plumcast/${next}/`),
      }
    },
    weakAt: [
      {
        moment: 'rename projects.json.part to projects.json',
        isHalf: false,
      },
    ],
  },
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

const moved = (had: Belongings, from: string, to: string): Belongings =>
  Object.fromEntries(
    Object.entries(had).map(([path, holds]) => [
      path.startsWith(from) ? to + path.slice(from.length) : path,
      holds,
    ]),
  )
