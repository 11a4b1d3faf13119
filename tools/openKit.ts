// The measuring kit without the application around it: for tests, measurements and the developer's command.

import { join } from 'node:path'
import { createStage } from '../desktop/main/effects/drawing/stage'
import { createGalleryResponse } from '../desktop/main/effects/library/galleryResponse'
import { createKit, createServices } from '../desktop/main/kit/host/runKit'
import { type Ask, setMachine } from '../desktop/main/kit/link'
import { startWorker } from '../desktop/shell/startWorker'
import { createEffectBuild } from '../shared/node/effectBuild'
import { buildDir, repoDir } from './build'
import { startOffscreenPages } from './offscreenPages'

/** Effects are taken from any folder, and built anew for each look at them. */
export async function openKit({ fontDirs = [join(repoDir, 'shared/fonts')] } = {}) {
  const { buildEffectFolder, pageScripts } = createEffectBuild(repoDir)
  const folders: string[] = []
  const idOf = (dir: string) => String(folders.includes(dir) ? folders.indexOf(dir) : folders.push(dir) - 1)
  const { galleryResponse } = createGalleryResponse({
    find: id => ({ dir: folders[Number(id)]! }),
    pageScripts,
  })
  const pages = await startOffscreenPages(galleryResponse)
  const settings = { appDir: repoDir, fontDirs }
  const deps = {
    shell: {
      openOffscreen: pages.openOffscreen,
      startWorker: (options: Parameters<typeof startWorker>[1]) =>
        startWorker(join(buildDir, 'core'), options),
    },
    effects: {
      ensureBuilt: (dir: string) => buildEffectFolder(dir, idOf(dir)),
      effectAtDir: (dir: string) => ({ id: idOf(dir), version: '' }),
      openStage: createStage(pages),
    },
    settings: () => settings,
  }
  const here = createServices(deps)
  return {
    build: deps.effects.ensureBuilt,
    /** Runs commands as the application does: in the kit's own process, from the built core. */
    kit: createKit(deps),
    /** From now on the kit's functions work in this process. */
    linkHere: () => setMachine(settings, ((what, args) => here.services[what](args as never)) as Ask),
    async close() {
      await here.end()
      await pages.close()
    },
  }
}
