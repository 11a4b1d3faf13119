// The subjects that others build on. A new subject takes what it needs from here and hands its routes to start.ts.

import { join } from 'node:path'
import { createAccounts } from './accounts'
import { createCollection } from './collection'
import { createCredits } from './credits'
import { createFaults } from './faults'
import { openRising } from './files'
import { createLibrary } from './library'
import { createMemberEffects } from './memberEffects'
import { createProjects } from './projects'
import { createSettings } from './settings'
import { createWorks } from './work'

export type ServerParts = ReturnType<typeof createParts>

export function createParts(dataDir: string, { workMs }: { workMs: number }) {
  const settings = createSettings({ workMs, releasesDir: join(dataDir, 'releases') })
  const rising = openRising(join(dataDir, 'rising.json'))
  const credits = createCredits(dataDir, rising)
  const works = createWorks({ dataDir, credits, rising, settings })
  const collection = createCollection({ dataDir, rising })
  return {
    dataDir,
    settings,
    /** Ids of messages, runs and whatever else computers keep folders for. */
    rising,
    faults: createFaults(),
    accounts: createAccounts(dataDir, settings),
    credits,
    works,
    projects: createProjects({ dataDir, rising, works }),
    collection,
    library: createLibrary(collection),
    memberEffects: createMemberEffects(dataDir),
  }
}
