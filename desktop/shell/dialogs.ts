/*
 * Gets the member's answer to file dialogs and messages. A preset answer comes first, then, for
 * files and with a screen, the system's own dialog, and last a panel in a page. Whatever ends
 * without a choice becomes an empty list or the panel's cancel button, so callers need not handle
 * null.
 */
import { existsSync } from 'node:fs'
import type { Panel, PanelReply } from './page/wire'
import type { Dialogs, OpenDialog, ShellWindow } from './shell'
import type { System } from './system/system'

/** What a test answers in the member's place: paths for a file dialog, a button for a message. */
export type PresetAnswer = string[] | number

export function createDialogs(options: {
  system: Pick<System, 'choosePaths'>
  hasScreen: boolean
  languages: () => string[]
  nextPreset: () => PresetAnswer | undefined
  /** Null when no page is there to show it. */
  showPanel: (window: ShellWindow | null, panel: Panel) => Promise<PanelReply | null>
}): Dialogs {
  const { system, hasScreen, showPanel } = options

  async function askForPaths({ window, ...dialog }: OpenDialog): Promise<string[]> {
    // Decided anew for each dialog by the first language alone: `zh-CN` gives Chinese, no language
    // at all English.
    const words = options.languages()[0]?.startsWith('zh') ? CHINESE : ENGLISH
    const files = dialog.kinds !== 'folders'
    // The filters become one list: the extensions `png` and `jpg` give `.png,.jpg`.
    const panel: Panel = {
      message: files ? words.chooseFiles : words.chooseFolder,
      buttons: [words.open, words.cancel],
      defaultButton: 0,
      cancelButton: 1,
      paths: {
        many: dialog.many,
        files,
        accept: (dialog.filters ?? []).flatMap(filter => filter.extensions.map(end => `.${end}`)).join(','),
        chooseLabel: words.browse,
        pathLabel: words.path,
      },
    }
    // A typed path may not exist. The same panel then comes again, naming the first missing one,
    // until all exist or the member gives up.
    for (;;) {
      const reply = await showPanel(window, panel)
      if (reply?.button !== 0 || reply.paths.length === 0) return []
      const missing = reply.paths.find(path => !existsSync(path))
      if (!missing) return reply.paths
      panel.detail = words.missing(missing)
    }
  }

  return {
    async open(dialog) {
      const preset = options.nextPreset()
      // A preset of the wrong kind is used up too and counts as cancelled.
      if (preset !== undefined) return Array.isArray(preset) ? preset : []
      const { window: _window, ...wish } = dialog
      // Only null leads on to the panel. An empty list from the system is an answer and is
      // returned as it is.
      return (await (hasScreen ? system.choosePaths(wish) : null)) ?? askForPaths(dialog)
    },
    async message({ window, ...panel }) {
      const preset = options.nextPreset()
      if (preset !== undefined) return typeof preset === 'number' ? preset : panel.cancelButton
      return (await showPanel(window, panel))?.button ?? panel.cancelButton
    },
  }
}

const ENGLISH = {
  chooseFiles: 'Choose files',
  chooseFolder: 'Choose a folder',
  open: 'Open',
  cancel: 'Cancel',
  browse: 'Browse…',
  path: 'Path on the computer that runs Lumaquill',
  missing: (path: string) => `There is nothing at ${path}`,
}
const CHINESE: typeof ENGLISH = {
  chooseFiles: '选择文件',
  chooseFolder: '选择文件夹',
  open: '打开',
  cancel: '取消',
  browse: '浏览…',
  path: '运行 Lumaquill 的电脑上的路径',
  missing: path => `找不到 ${path}`,
}
