import { cpSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { scaffold } from '../desktop/main/effects/library/newEffect'
import { effectsDir } from '../desktop/main/projects/projectFolders'
import { repoDir } from './build'

const sourcesDir = join(repoDir, 'devserver', 'effects')

/** Puts the effects that the development server offers into a library, as effect folders like any other. */
export function placeDemoEffects(projectsRoot: string): string[] {
  return readdirSync(sourcesDir).map(name => {
    const folder = join(effectsDir(projectsRoot), name)
    cpSync(join(sourcesDir, name), folder, { recursive: true })
    scaffold(folder)
    return folder
  })
}
