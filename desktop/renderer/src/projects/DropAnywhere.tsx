// While files are dragged over the window, it offers what can be done with them.
import { ImageUp, type LucideIcon, ScanSearch, WandSparkles } from 'lucide-react'
import { type DragEvent, useEffect, useState } from 'react'
import { toast } from 'sonner'
import { cn } from '../../../../kits/cn'
import type { HubTab } from '../state/appState'
import { useStrings } from '../words/useStrings'
import { importFor, kindOf, skippedText } from './list/drops'

/** These take drops themselves. */
const OWN = ['get-start', 'pic-start', 'add-start', 'chat-box', 'project-files']
  .map(uiId => `[data-ui-id="${uiId}"]`)
  .join()
const isOverOwn = ({ target }: Event) => target instanceof Element && target.closest(OWN) !== null

const TARGETS: Record<'picture' | 'video', { id: HubTab; Icon: LucideIcon }[]> = {
  picture: [{ id: 'pic', Icon: ImageUp }],
  video: [
    { id: 'get', Icon: ScanSearch },
    { id: 'add', Icon: WandSparkles },
  ],
}

export function DropAnywhere() {
  const t = useStrings()
  const [kind, setKind] = useState<'picture' | 'video' | null>(null)
  const [over, setOver] = useState<HubTab | null>(null)

  useEffect(() => {
    const clear = () => {
      setKind(null)
      setOver(null)
    }
    const onDragOver = (event: globalThis.DragEvent) => {
      const dragged = kindOf(event)
      if (!dragged) return
      setKind(isOverOwn(event) ? null : dragged)
    }
    const onDrop = (event: globalThis.DragEvent) => {
      if (!kindOf(event)) return
      if (!isOverOwn(event)) event.preventDefault()
      clear()
    }
    const onDragLeave = ({ relatedTarget }: globalThis.DragEvent) => relatedTarget === null && clear()
    addEventListener('dragover', onDragOver)
    addEventListener('dragleave', onDragLeave)
    addEventListener('drop', onDrop)
    // Nothing tells of a drag that was cancelled, but the mouse itself moves again only after it. That no more events
    // come says nothing: the hand may rest, or the computer be busy, and a drop follows all the same.
    addEventListener('mousemove', clear)
    return () => {
      removeEventListener('dragover', onDragOver)
      removeEventListener('dragleave', onDragLeave)
      removeEventListener('drop', onDrop)
      removeEventListener('mousemove', clear)
    }
  }, [])

  async function drop(event: DragEvent, tool: HubTab) {
    event.preventDefault()
    event.stopPropagation()
    setKind(null)
    setOver(null)
    const files = [...event.dataTransfer.files]
    if (files.length === 0) return
    const skipped = skippedText(t, tool, await importFor(tool, files))
    if (skipped) toast.error(skipped)
  }

  if (!kind) return null
  return (
    <div
      data-ui-id="drop-anywhere"
      className={
        'motion-fade pointer-events-none fixed inset-0 z-60 flex items-center justify-center gap-4 bg-background/80 ' +
        'p-6 backdrop-blur-sm'
      }
    >
      {TARGETS[kind].map(({ id, Icon }) => (
        // biome-ignore lint/a11y/noStaticElementInteractions: it shows only while files are dragged
        <div
          key={id}
          data-ui-id={`drop-${id}`}
          // Without it a drop is lost that comes as the pointer moves from one part of this to the next.
          onDragEnter={event => event.preventDefault()}
          onDragOver={event => {
            event.preventDefault()
            setOver(id)
          }}
          onDragLeave={() => setOver(now => (now === id ? null : now))}
          onDrop={event => void drop(event, id)}
          className={cn(
            'pointer-events-auto flex h-52 w-64 min-w-0 flex-col items-center justify-center gap-4 rounded-2xl border-2',
            'border-dashed bg-card shadow-panel transition-[border-color,background-color,scale] duration-(--t-in)',
            over === id ? 'scale-[1.03] border-brand bg-brand/10' : 'border-input',
          )}
        >
          <Icon
            className={cn('size-9', over === id ? 'text-brand' : 'text-muted-foreground')}
            strokeWidth={1.5}
          />
          <span className="font-semibold text-base">{t.tabs[id]}</span>
        </div>
      ))}
    </div>
  )
}
