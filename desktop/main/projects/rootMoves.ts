import { resolve } from 'node:path'
import { report } from '../base/report'
import { createPlanFile, finishMove, type Move, movedPath, takeBack } from './movePlan'
import { moveContents, rootsRelation } from './moveRoot'
import type { ProjectStore } from './projectStore'
import type { ProjectsRoot } from './projectsRoot'

export type RootMovesDeps = {
  dataDir: string
  store: ProjectStore
  root: ProjectsRoot
  serial: <T>(work: () => Promise<T>) => Promise<T>
  trash: (path: string) => Promise<void>
  /** Writes the member's choice of a projects root to the preferences. */
  keepRoot: (path: string) => void
  noteMoved: () => void
}

/** Moves the projects folder to where the member wants it. */
export function createRootMoves({ dataDir, store, root, serial, trash, keepRoot, noteMoved }: RootMovesDeps) {
  const plan = createPlanFile(dataDir)
  let isMoving = false

  async function alone(work: () => Promise<void>): Promise<'moved' | 'failed'> {
    if (isMoving) return 'failed'
    isMoving = true
    try {
      await work()
      return 'moved'
    } catch (error) {
      report('Moving the projects folder', error)
      return 'failed'
    } finally {
      isMoving = false
    }
  }

  function follow(moves: Move[]) {
    for (const entry of store.entries.values()) if (entry.dir) entry.dir = movedPath(entry.dir, moves)
    noteMoved()
  }

  return {
    async moveRoot(picked: string): Promise<'moved' | 'nested' | 'failed'> {
      const old = root.projectsRoot()
      const relation = rootsRelation(old, picked)
      if (relation === 'nested') return 'nested'
      return alone(async () => {
        if (relation === 'same') return keepRoot(old)
        const keep = (moves: Move[]) => {
          keepRoot(picked)
          follow(moves)
          root.setRoot(picked)
        }
        await moveContents(old, picked, { plan, keep, inLine: serial })
        await finishMove(plan, trash)
      })
    },

    /** Brings a move to its end that a crash cut short, or takes it back: the folders are right when this returns. */
    recover(chosenRoot: string) {
      const cutShort = isMoving ? null : plan.read()
      if (!cutShort) return
      const isChosen = resolve(cutShort.to) === resolve(chosenRoot)
      if (isChosen) follow(cutShort.moves)
      void alone(() => (isChosen ? finishMove(plan, trash) : takeBack(plan)))
    },
  }
}
