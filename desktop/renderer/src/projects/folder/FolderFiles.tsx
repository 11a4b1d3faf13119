// The files of a project: browsed, opened here or elsewhere, and each with its menu.
import { useEffect, useState } from 'react'
import { toast } from 'sonner'
import { cn } from '../../../../../kits/cn'
import { nextCopyFileName } from '../../../../../kits/folder/copyNames'
import { type FolderEntry, folderChildren, folderParent } from '../../../../../kits/folder/entries'
import { confirmAsk } from '../../components/ui/confirm'
import { bridge } from '../../state/bridge'
import { useStrings } from '../../words/useStrings'
import { DocView, loadEditor } from './DocView'
import { FileView, opensElsewhere } from './FileView'
import { FolderExplorer, type FolderExplorerProps } from './FolderExplorer'
import { filled } from './folderWords'
import type { ItemAction, ItemActions } from './ItemMenu'
import { RenameFileDialog } from './RenameFileDialog'

export type FolderFilesProps = Pick<
  FolderExplorerProps,
  'reorder' | 'onOpenFolder' | 'onSelectionChange' | 'selectionMenu' | 'toolbarHost'
> & {
  /** The project's id. */
  dir: string
  name: string
  entries: readonly FolderEntry[]
  /** The folder's own document. */
  current: string
  /** What the member may not rename, copy or delete. */
  ownFiles: readonly string[]
  location: string
  root: string | null
  /** The project whose video documents may show. */
  video: string | null
  className?: string
  /** Fails when the text could not be saved. Without it documents can only be read. */
  onSaveDoc?: (path: string, text: string) => Promise<void>
  onAddFiles: (files: File[], folder: string) => void
  onDuplicateFile: (path: string, name: string) => void
  onRenameFile: (path: string, name: string) => void
  onDeleteFile: (path: string) => void
  /** Called in place of showing one of the folder's own files. */
  onOpenOwnDoc?: () => void
  /** Join the menu of an entry. */
  itemActions?: (entry: FolderEntry) => readonly ItemAction[]
}

export function FolderFiles(props: FolderFilesProps) {
  const { dir, name, entries, current, ownFiles, location, root, video, className } = props
  const { folder: t, folderFailed } = useStrings()
  const [opened, setOpened] = useState<string | null>(null)
  const [renamed, setRenamed] = useState<FolderEntry | null>(null)
  // Here before the first document is opened. Without it, that document tells.
  useEffect(() => void loadEditor().catch(() => {}), [])

  async function openOutside(path: string) {
    if (!(await bridge().openProjectFile(dir, path, 'open'))) toast.error(folderFailed.open)
  }
  const reveal = (path: string) =>
    path ? bridge().openProjectFile(dir, path, 'show') : bridge().revealProject(dir)
  const isOwn = (path: string) => path === current || ownFiles.includes(path) || path.startsWith('source/')
  function open(path: string) {
    if (props.onOpenOwnDoc && isOwn(path)) props.onOpenOwnDoc()
    else if (opensElsewhere(path)) void openOutside(path)
    else setOpened(path)
  }
  /** A file that gets another name, or none, is not open any more. */
  const closeIf = (path: string) => setOpened(now => (now === path ? null : now))

  async function remove({ path, name, isDirectory }: FolderEntry) {
    const isSure = await confirmAsk({
      title: filled(t.deleteTitle, { name }),
      body: isDirectory ? t.deleteFolderHint : t.deleteHint,
      ok: t.delete,
      location: 'folderFilesDelete',
      uiId: 'folder-files-delete',
      okUiId: 'folder-files-delete-confirm',
    })
    if (!isSure) return
    closeIf(path)
    props.onDeleteFile(path)
  }

  function actionsOf(entry: FolderEntry): ItemActions {
    const { path, name, isDirectory } = entry
    const siblings = () => (folderChildren(entries, folderParent(path)) ?? []).map(other => other.name)
    return {
      ...(!isDirectory && { openHere: () => open(path), open: () => void openOutside(path) }),
      reveal: () => void reveal(path),
      more: props.itemActions?.(entry),
      ...(!isOwn(path) && {
        rename: () => setRenamed(entry),
        duplicate: () => props.onDuplicateFile(path, nextCopyFileName(name, isDirectory, siblings())),
        delete: () => void remove(entry),
      }),
    }
  }

  return (
    <div className={cn('flex min-h-0 flex-col', className)}>
      <FolderExplorer
        name={name}
        entries={entries}
        current={current}
        location={location}
        root={root}
        // It keeps its place and its selection behind an opened file.
        className={opened === null ? undefined : 'hidden'}
        onOpen={entry => open(entry.path)}
        onAddFiles={props.onAddFiles}
        onReveal={path => void reveal(path)}
        actionsOf={actionsOf}
        reorder={props.reorder}
        onOpenFolder={props.onOpenFolder}
        onSelectionChange={props.onSelectionChange}
        selectionMenu={props.selectionMenu}
        // An opened file has its own bar there.
        toolbarHost={opened === null ? props.toolbarHost : null}
      />
      {opened !== null && (
        <FileView
          name={name}
          entries={entries}
          path={opened}
          onBack={() => setOpened(null)}
          onOpen={open}
          actionsOf={actionsOf}
          toolbarHost={props.toolbarHost}
          doc={({ path, modifiedAt }, elsewhere) => (
            <DocView
              // A view keeps the way to save that it began with.
              key={`${props.onSaveDoc ? 'write' : 'read'} ${path}`}
              dir={dir}
              path={path}
              instance={`${name}/${path}`}
              modifiedAt={modifiedAt ?? 0}
              video={video}
              onSave={props.onSaveDoc}
              elsewhere={elsewhere}
            />
          )}
        />
      )}
      {renamed && (
        <RenameFileDialog
          name={renamed.name}
          onClose={() => setRenamed(null)}
          onSubmit={next => {
            closeIf(renamed.path)
            props.onRenameFile(renamed.path, next)
          }}
        />
      )}
    </div>
  )
}
