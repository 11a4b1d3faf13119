import { join } from 'node:path'
import { unpacked } from '../../../shared/node/platform'
import type { Effects } from '../effects/createEffects'
import type { FinderRuns } from '../finder/finderRuns'
import type { Kit } from '../kit/host/runKit'
import { createPictures } from '../pictures/createPictures'
import { letterFonts } from '../pictures/letterFonts'
import { pictureHandlers } from '../pictures/pictureHandlers'
import { fontsRoot } from '../projects/projectFolders'
import type { Services } from './services'
import type { Media } from './startMedia'
import type { Projects } from './startProjects'

/** The elements of pictures, found, cut out and made into effects. */
export function startPictures(
  { shell, client }: Services,
  projects: Projects,
  effects: Effects,
  media: Media,
  runs: FinderRuns,
  kit: Kit,
) {
  const ownFonts = unpacked(join(shell.app.dir, 'shared', 'fonts'))
  const pictures = createPictures({
    projects,
    effects,
    runs,
    kit,
    fonts: () => letterFonts(media.fontFamilies, [fontsRoot(projects.projectsRoot()), ownFonts]),
    call: client.callServer,
    upload: client.uploadServer,
  })
  projects.beforeForgetting(pictures.trashElements)
  return { ...pictures, handlers: pictureHandlers(pictures) }
}
