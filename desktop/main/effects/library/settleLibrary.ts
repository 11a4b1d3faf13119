import type { FileDoor } from '../../../shell/shell'
import { report } from '../../base/report'
import { slots } from '../../base/turns'
import type { EarlierLibrary } from './earlierLibrary'
import type { EffectIndex } from './effectIndex'
import { clearWork } from './replacedFolders'
import type { Effect } from './scanEffects'
import { splitFolders } from './splitFolders'

/** Somebody may still be copying files in. */
const REST_MS = 5000

/** Brings what crashes, earlier versions and other tools left into the form that the library has today. */
export function createLibrarySettling(deps: {
  root: () => string | null
  index: Pick<EffectIndex, 'scan'>
  earlier: Pick<EarlierLibrary, 'migrateLegacy'>
  isInUse: (effect: Effect) => boolean
  files: Pick<FileDoor, 'trash'>
  changed: (ids: string[]) => void
}) {
  const { scan } = deps.index
  const { trash } = deps.files
  const oneByOne = slots(1)
  const inTurn = (work: (root: string) => Promise<void>) =>
    oneByOne(async () => {
      const root = deps.root()
      if (root) await work(root)
    }).catch(error => report('Settling the effect library', error))

  const settleLibrary = () =>
    inTurn(async root => {
      const moved = await deps.earlier.migrateLegacy(root, scan, trash)
      const split = await splitFolders(root, scan(), { isInUse: deps.isInUse, trash })
      if (moved.length + split.length === 0) return
      scan()
      deps.changed([...moved, ...split])
    })
  let resting: NodeJS.Timeout | undefined

  return {
    /** Before anything else is put into the work folder. */
    clearWork: () => inTurn(root => clearWork(root, scan, trash)),
    settleLibrary,
    /** Once nothing has asked for it for a while. */
    settleAtRest() {
      clearTimeout(resting)
      resting = setTimeout(() => void settleLibrary(), REST_MS)
    },
    close: () => clearTimeout(resting),
  }
}
