import { FILES_KEY } from './wire'

// Files that the member dropped or picked. The shell asks the browser it holds for their paths. A file without one
// (a browser of the member's own tells none, a pasted picture has none) is sent to the shell, which keeps a copy.
export function createPageFiles(key: string) {
  const files = new Map<number, File>()
  let count = 0
  // By name: the page hands over the file object of a folder, which alone cannot be read.
  let folders = new Map<string, FileSystemDirectoryEntry>()

  Object.defineProperty(window, Symbol.for(FILES_KEY), { value: (file: number) => files.get(file) })
  addEventListener(
    'drop',
    event => {
      const entries = [...(event.dataTransfer?.items ?? [])].map(item => item.webkitGetAsEntry())
      folders = new Map(
        entries
          .filter(entry => entry?.isDirectory)
          .map(entry => [entry!.name, entry as FileSystemDirectoryEntry]),
      )
    },
    true,
  )

  async function send(path: string, body: File | null, into: string): Promise<string> {
    const query = new URLSearchParams({ key, path, into, kind: body ? 'file' : 'folder' })
    const response = await fetch(`/-/upload?${query}`, { method: 'POST', body })
    if (!response.ok) throw new Error(`${path} could not be taken over`)
    return response.text()
  }

  async function sendFolder(folder: FileSystemDirectoryEntry, path: string, into: string): Promise<string> {
    const copy = await send(path, null, into)
    const reader = folder.createReader()
    const nextEntries = () =>
      new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject))
    for (let entries = await nextEntries(); entries.length > 0; entries = await nextEntries()) {
      for (const entry of entries) {
        const entryPath = `${path}/${entry.name}`
        if (entry.isDirectory) await sendFolder(entry as FileSystemDirectoryEntry, entryPath, into)
        else
          await send(
            entryPath,
            await new Promise((resolve, reject) => (entry as FileSystemFileEntry).file(resolve, reject)),
            into,
          )
      }
    }
    return copy
  }

  return {
    keep(file: File): number {
      files.set(++count, file)
      return count
    },
    drop(numbers: number[]) {
      for (const number of numbers) files.delete(number)
    },
    async upload(number: number): Promise<string> {
      const file = files.get(number)
      if (!file) throw new Error('The file is gone')
      const into = crypto.randomUUID()
      const folder = folders.get(file.name)
      return folder ? sendFolder(folder, file.name, into) : send(file.name || 'file', file, into)
    },
  }
}
