import { type FSWatcher, watch } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { SYSTEM } from '../../../shared/node/platform'
import { isPlainFolder } from '../base/folders'

export type TreeWatcher = { close(): void }

/**
 * Tells the name, relative to the root, of whatever changes below it; null when the system does not say. After an
 * error nothing more is told.
 */
export function watchTree(
  root: string,
  onChange: (name: string | null) => void,
  onError: () => void,
): TreeWatcher {
  if (SYSTEM === 'linux') return watchFolders(root, onChange, onError)
  const watcher = watch(root, { recursive: true }, (_event, name) => onChange(name))
  watcher.on('error', onError)
  return watcher
}

// Linux reports only what happens directly in a folder, and Node's own answer to that takes a watch for every
// single file. One for each folder is enough.
function watchFolders(
  root: string,
  onChange: (name: string | null) => void,
  onError: () => void,
): TreeWatcher {
  const watchers = new Map<string, FSWatcher>()
  let closed = false

  function forget(name: string) {
    for (const [folder, watcher] of watchers) {
      if (folder !== name && !folder.startsWith(`${name}/`)) continue
      watcher.close()
      watchers.delete(folder)
    }
  }

  async function add(name: string, isNew: boolean): Promise<void> {
    if (closed || watchers.has(name)) return
    let watcher: FSWatcher
    try {
      watcher = watch(join(root, name))
    } catch (error) {
      if (name === '') throw error
      return // gone again, or no watches left: the passes that the page asks for still find its changes
    }
    watchers.set(name, watcher)
    watcher.on('error', () => (name === '' ? onError() : forget(name)))
    watcher.on('change', (event, file) => {
      const changed = file ? join(name, String(file)) : name
      if (event === 'rename' && file) {
        // Whatever had this name is not there any more, or is another folder now.
        forget(changed)
        if (isPlainFolder(join(root, changed))) void add(changed, true)
      }
      onChange(changed || null)
    })
    const entries = await readdir(join(root, name), { withFileTypes: true }).catch(() => []) // gone again
    for (const entry of entries) {
      const path = join(name, entry.name)
      if (isNew) onChange(path) // it came before the watch
      if (entry.isDirectory()) await add(path, isNew)
    }
  }

  add('', false).catch(onError)
  return {
    close() {
      closed = true
      for (const watcher of watchers.values()) watcher.close()
      watchers.clear()
    },
  }
}
