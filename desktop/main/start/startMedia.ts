import { homedir } from 'node:os'
import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { asString } from '../../../shared/narrow'
import { sourceBinDir } from '../../../shared/node/platform'
import type { ProjectFormat } from '../../bridge/exports'
import { zhOrEn } from '../base/pageArguments'
import type { Effects } from '../effects/createEffects'
import { isTrackEffect } from '../effects/drawing/drawTrack'
import type { Runner } from '../jobs/exportQueue'
import { createCaptionFonts } from '../media/captionFont'
import { createFontFamilies } from '../media/fontFamilies'
import { createImportedSubtitles } from '../media/importedSubtitles'
import { createSpeech } from '../media/speech'
import { createProjectExport } from '../projects/projectExport'
import type { Services } from './services'
import type { Projects } from './startProjects'

/** Fonts, subtitles and speech, and the export of a project with its captions and effects. */
export function startMedia({ shell, userDataDir }: Services, projects: Projects, effects: Effects) {
  const fontFamilies = createFontFamilies()
  const fonts = createCaptionFonts({
    families: fontFamilies,
    projectsRoot: projects.projectsRoot,
    folderOf: projects.folderOf,
    shell,
  })
  const subtitles = createImportedSubtitles({ userDataDir, shell })
  const speech = createSpeech({
    userDataDir,
    homeDir: homedir(),
    binDir: sourceBinDir(shell.app.dir),
    coreDir: dirname(fileURLToPath(import.meta.url)), // all of the core is built into one folder
    startWorker: shell.startWorker,
  })

  const { exportProject } = createProjectExport({
    ...projects,
    fontOfExport: fonts.fontOfExport,
    isTrackEffect,
    drawEffectTrack: effects.drawEffectTrack,
    exportedEffect: effects.exportedEffect,
  })
  const exportAs =
    (kind: ProjectFormat): Runner =>
    ([id, cues, language], context) =>
      exportProject(asString(id), kind, cues, zhOrEn(language), context)

  return {
    speech,
    fontFamilies,
    fontResponse: fonts.fontResponse,
    handlers: { ...fonts.handlers, ...subtitles.handlers },
    runners: { 'project-mp4': exportAs('mp4'), 'project-fcp': exportAs('fcp') },
  }
}
export type Media = ReturnType<typeof startMedia>
