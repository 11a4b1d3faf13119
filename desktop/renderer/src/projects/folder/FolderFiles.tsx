// A plain view of a folder: its document, to write in, and its files, to open and show. It stands here until the
// folder browser does, and takes what that takes.
import { File, Folder, FolderSearch } from 'lucide-react'
import type { DragEvent } from 'react'
import { toast } from 'sonner'
import { cn } from '../../../../../kits/cn'
import { Button } from '../../components/ui/button'
import { bridge, ryAddress } from '../../state/bridge'
import { useStrings } from '../../words/useStrings'
import { holdsFiles } from '../list/drops'
import { DocEditor } from './DocEditor'
import type { ShownEntry } from './folderEntries'

export type FolderFilesProps = {
  /** The project's id. */
  dir: string
  name: string
  entries: ShownEntry[]
  revision: string
  /** The folder's own document. */
  current: string
  /** What the member may not rename, copy or delete. */
  ownFiles: string[]
  location: string
  className?: string
  /** Fails when the text could not be saved. */
  onSaveDoc: (path: string, text: string) => Promise<void>
  onAddFiles: (files: File[], folder: string) => Promise<void>
  onDuplicateFile: (path: string, name: string) => Promise<void>
  onRenameFile: (path: string, name: string) => Promise<void>
  onDeleteFile: (path: string) => Promise<void>
}

export function FolderFiles(props: FolderFilesProps) {
  const { dir, entries, revision, current, className, onSaveDoc, onAddFiles } = props
  function onDragOver(event: DragEvent) {
    if (holdsFiles(event.dataTransfer)) event.preventDefault()
  }
  function onDrop(event: DragEvent) {
    if (!holdsFiles(event.dataTransfer)) return
    event.preventDefault()
    void onAddFiles([...event.dataTransfer.files], '')
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: files can also be put into the folder itself
    <div
      onDragOver={onDragOver}
      onDrop={onDrop}
      className={cn('@container flex min-h-0 flex-col', className)}
    >
      <div className="@max-[560px]:flex @max-[560px]:flex-col grid min-h-0 flex-1 grid-cols-[1fr_260px] divide-x">
        <DocEditor key={current} dir={dir} path={current} revision={revision} onSave={onSaveDoc} />
        <ul className="min-h-0 overflow-y-auto p-2">
          <Entries dir={dir} entries={entries.filter(({ path }) => path !== current)} depth={0} />
        </ul>
      </div>
    </div>
  )
}

function Entries({ dir, entries, depth }: { dir: string; entries: ShownEntry[]; depth: number }) {
  const { folder, folderFailed } = useStrings()
  async function open(path: string, how: 'open' | 'show') {
    if (!(await bridge().openProjectFile(dir, path, how))) toast.error(folderFailed.open)
  }
  return entries.map(entry => (
    <li key={entry.path}>
      <div className="group flex h-8 items-center rounded-md hover:bg-accent">
        <button
          type="button"
          title={folder.openFile}
          onClick={() => open(entry.path, 'open')}
          style={{ paddingLeft: 8 + depth * 16 }}
          className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-md outline-none focus-visible:ring-2 focus-visible:ring-ring/50"
        >
          <EntryIcon entry={entry} />
          <span className="truncate">{entry.name}</span>
        </button>
        <Button
          variant="ghost"
          size="icon-xs"
          aria-label={folder.reveal}
          title={folder.reveal}
          onClick={() => open(entry.path, 'show')}
          className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
        >
          <FolderSearch />
        </Button>
      </div>
      {entry.children && (
        <ul>
          <Entries dir={dir} entries={entry.children} depth={depth + 1} />
        </ul>
      )}
    </li>
  ))
}

function EntryIcon({ entry }: { entry: ShownEntry }) {
  if (entry.isDirectory) return <Folder className="size-4 shrink-0 text-brand" />
  if (!entry.thumbnail) return <File className="size-4 shrink-0 text-muted-foreground" />
  return (
    <img src={ryAddress(entry.thumbnail)} alt="" className="size-4 shrink-0 rounded-[3px] object-cover" />
  )
}
