import { join } from 'node:path'
import { installedFontDirs, unpacked } from '../../../shared/node/platform'
import type { Effects } from '../effects/createEffects'
import { createKit } from '../kit/host/runKit'
import { EFFECTS_DIR, FONTS_DIR } from '../projects/projectFolders'
import type { Services } from './services'
import type { Projects } from './startProjects'

/** The measuring kit, which looks for fonts wherever the member's or an effect's may lie. */
export function startKit({ shell }: Services, projects: Projects, effects: Effects) {
  const appDir = shell.app.dir
  return createKit({
    shell,
    effects,
    settings: () => ({
      appDir,
      fontDirs: [
        unpacked(join(appDir, 'shared', 'fonts')),
        ...[FONTS_DIR, EFFECTS_DIR].map(name => join(projects.projectsRoot(), name)),
        ...installedFontDirs(),
      ],
    }),
  })
}
