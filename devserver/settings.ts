// How this server behaves as a whole. Tests change it through the control path.

import { isOlder } from '../shared/versions'
import { Refusal } from './refusal'

export type Settings = ReturnType<typeof createSettings>

export function createSettings(first: { workMs: number; releasesDir: string }) {
  const settings = {
    /** AI work takes about so long, that it can be seen and stopped. */
    workMs: first.workMs,
    /** The releases of the application that are offered. */
    releasesDir: first.releasesDir,
    minimumVersion: null as string | null,

    /** The version that an application must be brought to before it may use AI work. */
    updateFor(appVersion: string): string | undefined {
      const { minimumVersion } = settings
      return minimumVersion && isOlder(appVersion, minimumVersion) ? minimumVersion : undefined
    },
    refuseOldApp(appVersion: string) {
      if (!settings.updateFor(appVersion)) return
      throw new Refusal(426, 'update-required', '请先更新 Lumaquill，再使用 AI。')
    },
  }
  return settings
}
