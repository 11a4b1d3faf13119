// A document of the folder, saved while the member writes.
import {
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { type AutosaveStore, createAutosave, type Unsaved } from '../../../../../kits/folder/autosave'
import { Button } from '../../components/ui/button'
import { VideoPlayer } from '../../player/VideoPlayer'
import { bridge, ryAddress } from '../../state/bridge'
import { mediaUrl } from '../../state/projectMedia'
import { useStrings } from '../../words/useStrings'
import { filled } from './folderWords'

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
  /** Fails when the text could not be saved. */
  onSave: (path: string, text: string) => Promise<void>
  /** Stands for a document that cannot be read. */
  elsewhere: ReactNode
}

export function DocView({ dir, path, instance, modifiedAt, video, onSave, elsewhere }: DocViewProps) {
  const t = useStrings().folder
  const [isReadable, setReadable] = useState(true)
  const doc = useAutosavedText(
    `${dir}/${path}`,
    () => createDocStore(dir, path, onSave, setReadable),
    modifiedAt,
  )
  // An empty page would say that the text is gone, and nothing typed on it could be saved.
  if (!isReadable && !doc.body) return elsewhere
  if (doc.body === null)
    return <p className="p-6 text-muted-foreground">{filled(t.reading, { name: path })}</p>
  return (
    <MarkdownEditor
      title={path.slice(path.lastIndexOf('/') + 1).replace(/\.(md|markdown|mdx)$/i, '')}
      instance={instance}
      body={doc.body}
      video={video}
      onBodyChange={doc.edit}
      onBodyBlur={doc.flush}
    >
      {doc.isInConflict && <ConflictBar onResolve={doc.resolve} />}
    </MarkdownEditor>
  )
}

/** A text field turns the line ends of Windows into plain ones; the file keeps its own. */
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
    return { text: text.replaceAll('\r\n', '\n') }
  }
  const save = (text: string) => onSave(path, hasWindowsLines ? text.replaceAll('\n', '\r\n') : text)
  return {
    read,
    async write(text) {
      // Never over a file that nobody has seen: it may only have been out of reach for a moment.
      if (!isRead && (await read()).text !== '') return 'conflict'
      await save(text)
      return undefined
    },
  }
}

function useAutosavedText(key: string, createStore: () => AutosaveStore, reloadKey: unknown) {
  const [changed] = useState(() => new Set<() => void>())
  const [autosave] = useState(() => {
    const store = createStore()
    const created = createAutosave(() => store, {
      delayMs: SAVE_DELAY_MS,
      unsaved: leftOver.get(key),
      onChange() {
        const unsaved = created.unsaved()
        if (unsaved) leftOver.set(key, unsaved)
        else leftOver.delete(key)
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

/** A picture link into the folder that holds the project's video. */
const EMBEDS_VIDEO = /!\[[^\]]*\]\((?:\.\/)?source\/[^)]+\)/

function MarkdownEditor(props: {
  title: string
  instance: string
  body: string
  video: string | null
  onBodyChange: (text: string) => void
  onBodyBlur: () => void
  children: ReactNode
}) {
  const { title, instance, body, video, onBodyChange, onBodyBlur, children } = props
  const { docPlaceholder } = useStrings()
  const field = useRef<HTMLTextAreaElement>(null)
  useLayoutEffect(() => field.current!.focus({ preventScroll: true }), [])
  return (
    <div data-ui-id="project-doc" data-ai-instance={instance} className="flex min-h-0 flex-1 flex-col">
      {children}
      <div className="min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto flex min-h-full max-w-[720px] flex-col px-6 py-5">
          {video && EMBEDS_VIDEO.test(body) && <DocVideo id={video} />}
          <textarea
            ref={field}
            data-ui-id="project-doc-text"
            aria-label={title}
            value={body}
            placeholder={docPlaceholder}
            spellCheck={false}
            onChange={({ currentTarget }) => onBodyChange(currentTarget.value)}
            onBlur={onBodyBlur}
            className="field-sizing-content min-h-60 flex-1 resize-none bg-transparent leading-6 outline-none"
          />
        </div>
      </div>
    </div>
  )
}

/** The transport below the picture. */
const CONTROLS_PX = 64

function DocVideo({ id }: { id: string }) {
  const [ratio, setRatio] = useState(9 / 16)
  const widthPx = ratio >= 1 ? 480 : 240
  return (
    <div
      className="mb-5 max-w-full"
      style={{ width: widthPx, height: Math.round(widthPx / ratio) + CONTROLS_PX }}
    >
      <VideoPlayer
        src={ryAddress(mediaUrl(id))}
        uiId="project-doc-video"
        onRatio={setRatio}
        className="h-full"
      />
    </div>
  )
}
