// Without a window nobody reads what is written to the terminal: there the system itself tells why nothing opens.

import { messageOf } from '../../shared/narrow'
import { windowMode } from './chromium/windows'
import { system } from './system/thisSystem'

/**
 * Shows the alert only in the 'shown' window mode; otherwise it resolves without telling anything.
 * The promise stays open until the alert's own has settled.
 */
export async function tellStartFailure(name: string, error: unknown) {
  if (windowMode(process.env) === 'shown')
    await system.alert(startFailureText(name, error, system.languages()))
}

export function startFailureText(name: string, error: unknown, languages: readonly string[]): string {
  // Only the first language counts: "zh", "zh-CN" and "zh-Hans" match, while an empty list becomes
  // '' and gives English.
  const isChinese = /^zh\b/i.test(languages[0] ?? '')
  // `Object` turns null or undefined into an empty object, so whatever was thrown can be read for
  // a `code` and falls to the default.
  const { code } = Object(error) as { code?: unknown }
  switch (code) {
    case 'ENOSPC':
      return isChinese
        ? `${name} 打不开：磁盘满了。腾出一些空间，再打开一次。`
        : `${name} can't open: the disk is full. Make some room, then open it again.`
    case 'EACCES':
    case 'EPERM':
    case 'EROFS':
      return isChinese
        ? `${name} 打不开：它存放数据的文件夹写不进去。改一下权限，再打开一次。`
        : `${name} can't open: the folder of its data can't be written to. Change its permissions, then open it again.`
    default:
      return isChinese
        ? `${name} 打不开，再试一次。（${messageOf(error)}）`
        : `${name} can't open. Try again. (${messageOf(error)})`
  }
}
