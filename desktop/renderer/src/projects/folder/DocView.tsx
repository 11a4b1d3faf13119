// A document of the folder, saved while the member writes.
import { type ReactNode, useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { type AutosaveStore, createAutosave, type Unsaved } from '../../../../../kits/folder/autosave'
import { Button } from '../../components/ui/button'
import { bridge } from '../../state/bridge'
import { useStrings } from '../../words/useStrings'
import { filled } from './folderWords'
import type { MarkdownEditor } from './MarkdownEditor'

const SAVE_DELAY_MS = 600

/** What could not be saved, for when the document is opened again. */
const leftOver = new Map<string, Unsaved>()

export type DocViewProps = {
  dir: string
  path: string
  instance: string
  /** The document is read again whenever this changes. */
  modifiedAt: number
  /** The project's video, for documents that show it. */
  video: string | null
  /** Fails when the text could not be saved. Without it the document can only be read. */
  onSave?: (path: string, text: string) => Promise<void>
  /** Stands for a document that cannot be read. */
  elsewhere: ReactNode
}

export function DocView({ dir, path, instance, modifiedAt, video, onSave, elsewhere }: DocViewProps) {
  const t = useStrings().folder
  const [isReadable, setReadable] = useState(true)
  const doc = useAutosavedText(
    onSave ? `${dir}/${path}` : null,
    () => createDocStore(dir, path, onSave, setReadable),
    modifiedAt,
  )
  const Editor = useEditor()
  // An empty page would say that the text is gone, and nothing typed on it could be saved.
  if ((!isReadable && !doc.body) || Editor === 'missing') return elsewhere
  if (doc.body === null || !Editor)
    return <p className="p-6 text-muted-foreground">{filled(t.reading, { name: path })}</p>
  return (
    <Editor
      title={path.slice(path.lastIndexOf('/') + 1).replace(/\.(md|markdown|mdx)$/i, '')}
      instance={instance}
      body={doc.body}
      video={video}
      onBodyChange={onSave && doc.edit}
      onBodyBlur={doc.flush}
    >
      {doc.isInConflict && <ConflictBar onResolve={doc.resolve} />}
    </Editor>
  )
}

/** The window starts sooner without the editor. */
export const loadEditor = () => import('./MarkdownEditor')

function useEditor() {
  const [editor, setEditor] = useState<typeof MarkdownEditor | 'missing' | null>(null)
  useEffect(() => {
    loadEditor().then(
      module => setEditor(() => module.MarkdownEditor),
      () => setEditor('missing'),
    )
  }, [])
  return editor
}

/** A text field has plain line ends only; the file keeps those of Windows. */
function createDocStore(
  dir: string,
  path: string,
  onSave: DocViewProps['onSave'],
  onRead: (isReadable: boolean) => void,
): AutosaveStore {
  let isRead = false
  let hasWindowsLines = false
  async function read() {
    const text = await bridge()
      .projectFileText(dir, path)
      .catch(() => null)
    onRead(text !== null)
    if (text === null) throw new Error('unreadable')
    isRead = true
    hasWindowsLines = text.includes('\r\n')
    return { text: text.replaceAll(/\r\n?/g, '\n') }
  }
  return {
    read,
    async write(text) {
      if (!onSave) throw new Error('read-only')
      // Never over a file that nobody has seen: it may only have been out of reach for a moment.
      if (!isRead && (await read()).text !== '') return 'conflict'
      await onSave(path, hasWindowsLines ? text.replaceAll('\n', '\r\n') : text)
      return undefined
    },
  }
}

/** Without a key, what is left over stays where it is, for a view that can save it. */
function useAutosavedText(key: string | null, createStore: () => AutosaveStore, reloadKey: unknown) {
  const [changed] = useState(() => new Set<() => void>())
  const [autosave] = useState(() => {
    const store = createStore()
    const created = createAutosave(() => store, {
      delayMs: SAVE_DELAY_MS,
      unsaved: key ? leftOver.get(key) : null,
      onChange() {
        const unsaved = created.unsaved()
        if (key && unsaved) leftOver.set(key, unsaved)
        else if (key) leftOver.delete(key)
        for (const listener of changed) listener()
      },
    })
    return created
  })
  const subscribe = useMemo(
    () => (listener: () => void) => {
      changed.add(listener)
      return () => void changed.delete(listener)
    },
    [changed],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: read again whenever the file has changed
  useEffect(() => void autosave.read(), [autosave, reloadKey])
  useEffect(() => {
    const flush = () => void autosave.flush()
    addEventListener('pagehide', flush)
    return () => {
      removeEventListener('pagehide', flush)
      autosave.close()
    }
  }, [autosave])
  return {
    body: useSyncExternalStore(subscribe, autosave.body),
    isInConflict: useSyncExternalStore(subscribe, autosave.isInConflict),
    edit: autosave.edit,
    flush: () => void autosave.flush(),
    resolve: autosave.resolve,
  }
}

function ConflictBar({ onResolve }: { onResolve: (choice: 'mine' | 'theirs') => void }) {
  const t = useStrings().folder
  return (
    <div
      role="alert"
      data-ai-location="folderFilesDoc-conflict"
      className="flex flex-wrap items-center gap-2 border-b bg-warning/10 px-4 py-2"
    >
      <span className="min-w-0 flex-1">{t.text}</span>
      <Button
        size="sm"
        variant="outline"
        data-ui-id="folder-files-doc-keep-mine"
        onClick={() => onResolve('mine')}
      >
        {t.mine}
      </Button>
      <Button
        size="sm"
        variant="ghost"
        data-ui-id="folder-files-doc-load-theirs"
        onClick={() => onResolve('theirs')}
      >
        {t.theirs}
      </Button>
    </div>
  )
}
