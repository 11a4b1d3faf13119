// Where a project begins: a place to drop videos or pictures, and a button that picks them.
import { ImageUp, LoaderCircle, type LucideIcon, ScanSearch, WandSparkles } from 'lucide-react'
import { type DragEvent, useState } from 'react'
import { toast } from 'sonner'
import { cn } from '../../../../kits/cn'
import { Button } from '../components/ui/button'
import type { HubTab } from '../state/appState'
import { bridge } from '../state/bridge'
import { useStrings } from '../words/useStrings'
import { holdsFiles, importFor, skippedText } from './list/drops'

/**
 * The Record type makes the compiler ask for an icon as soon as HubTab gets another member.
 */
const ICONS: Record<HubTab, LucideIcon> = { get: ScanSearch, pic: ImageUp, add: WandSparkles }

/**
 * The key gives each tool a fresh page: a notice of skipped files or a lit drop area does not
 * follow the member from one tool to the next.
 */
export const RunPage = ({ tool }: { tool: HubTab }) => <StartPage key={tool} tool={tool} />

/**
 * The outer element's id, such as "get-start", is among those that DropAnywhere leaves alone, so
 * its overlay does not cover this page while files are held over it.
 */
function StartPage({ tool }: { tool: HubTab }) {
  const t = useStrings()
  const [busy, setBusy] = useState(false)
  const [dropping, setDropping] = useState(false)
  const [skipped, setSkipped] = useState('')
  const pictures = tool === 'pic'
  const Icon = ICONS[tool]

  // Both ways in end here, the button with what the picker gave and a drop with its File objects.
  // An empty list, as from a drop that held no files, leaves the page and its notice as they were.
  async function bringIn(files: (string | File)[]) {
    if (files.length === 0) return
    setBusy(true)
    try {
      const answer = await importFor(tool, files)
      const text = skippedText(t, tool, answer)
      // The new project has taken this page's place.
      if (answer.added.length > 0 && text) toast.error(text)
      // This also runs with an empty text, which takes away the notice of an earlier import.
      setSkipped(text)
    } finally {
      // In `finally`, so that the button comes back even when the import throws.
      setBusy(false)
    }
  }

  // Cancelling the event is what tells the browser that a drop is welcome here. It serves
  // dragenter as well as dragover, and drags without files are left to the browser.
  function onDragOver(event: DragEvent) {
    if (!holdsFiles(event.dataTransfer)) return
    event.preventDefault()
    setDropping(true)
  }
  function onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
    // The event also bubbles up when the pointer merely crosses from one child to another, and
    // relatedTarget is then still inside. When the drag leaves the window it is null,
    // `contains(null)` is false, and the light goes out.
    if (!currentTarget.contains(relatedTarget as Node | null)) setDropping(false)
  }
  function onDrop(event: DragEvent) {
    // Without this the browser would open the dropped file in place of the app.
    event.preventDefault()
    setDropping(false)
    // The files are copied while the event is being handled, because the drag's data cannot be
    // read once it is over.
    void bringIn([...event.dataTransfer.files])
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside takes files too
    <div
      data-ui-id={`${tool}-start`}
      // Without it a drop is lost that comes as the pointer moves from one part of this to the next.
      onDragEnter={onDragOver}
      onDragOver={onDragOver}
      onDragLeave={onDragLeave}
      onDrop={onDrop}
      className="flex min-h-0 flex-1 items-center justify-center p-6"
    >
      <div
        data-ui-id="project-import"
        className={cn(
          'flex min-h-72 w-full max-w-xl flex-col items-center justify-center gap-5 rounded-2xl border-2 border-dashed p-8',
          'text-center transition-colors duration-(--t-in)',
          dropping ? 'border-brand bg-brand/8' : 'border-input bg-card/50',
        )}
      >
        <span
          className={cn(
            'flex size-16 items-center justify-center rounded-2xl transition-colors duration-(--t-in)',
            dropping ? 'bg-brand text-brand-foreground' : 'bg-brand/10 text-brand',
          )}
        >
          <Icon className="size-7" strokeWidth={1.6} />
        </span>
        <Button
          variant="brand"
          size="lg"
          data-ui-id="project-add"
          disabled={busy}
          onClick={async () => bringIn(await bridge().pickVideos(pictures))}
        >
          {busy && <LoaderCircle className="animate-spin" />}
          {pictures ? t.pic.pick : t.pickVideo}
        </Button>
        {skipped && (
          <p data-ui-id="project-import-skipped" role="status" className="wrap-anywhere text-failure">
            {skipped}
          </p>
        )}
      </div>
    </div>
  )
}
