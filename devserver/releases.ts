// New versions of the application, where its installed copies look for them. `tools/release.ts` makes them.

import { join } from 'node:path'
import type { ServerParts } from './parts'
import { fileAnswer, type Routes } from './routes'

export const releaseRoutes = ({ settings }: ServerParts): Routes => ({
  open: {
    'GET /releases/:file': ({ params }) =>
      fileAnswer(join(settings.releasesDir, params.file!), 'application/octet-stream'),
  },
})
