// What is wrong with the open effect's folder, with the way there and the way to have it mended.

import { FolderOpen, LoaderCircle, Sparkles, TriangleAlert } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { toast } from 'sonner'
import { cn } from '../../../../kits/cn'
import { packScope, sendToChat } from '../chat/scopes'
import { openOutside } from '../components/openOutside'
import { Button } from '../components/ui/button'
import { bridge } from '../state/bridge'
import { useFailureOf, useStrings } from '../words/useStrings'
import type { GalleryItem } from './items'

/**
 * Shows one notice at most. Problems in the folder come before a failed build, so build errors
 * appear once the list of problems is empty. An effect without a local copy has no folder to
 * report on and gets nothing.
 */
export function GalleryNotices({ item }: { item: GalleryItem }) {
  const { gallery } = useStrings()
  const { local } = item
  if (!local) return null
  const { problems, build } = local
  if (problems.length > 0) {
    // Worded once and used twice: as the list the member reads and, joined by line breaks, as the
    // text FixButton sends. Both therefore say the same.
    const lines = problems.map(({ file, line, message }) => gallery.problem(file, line, message))
    return (
      <Notice
        uiId="gallery-problems"
        title={gallery.problemCount(problems.length)}
        look="text-failure bg-failure/8"
      >
        <ul className="wrap-anywhere select-text text-xs">
          {lines.map((line, index) => (
            <li key={index}>{line}</li>
          ))}
        </ul>
        <div className="flex flex-wrap gap-1.5">
          <Button
            variant="outline"
            size="xs"
            data-ui-id="gallery-problems-reveal"
            onClick={() => void openOutside(bridge().galleryReveal(item.id))}
          >
            <FolderOpen />
            {gallery.reveal}
          </Button>
          <FixButton item={item} text={gallery.fixProblems(lines.join('\n'))} />
        </div>
      </Notice>
    )
  }
  // States other than 'failed' stay silent here, a build still under way included.
  if (build.state !== 'failed') return null
  // The same string fills the scrolling box and the request to the chat, in full even where the
  // box shows just a part.
  const errors = build.errors.join('\n')
  return (
    <Notice uiId="gallery-build-failed" title={gallery.buildFailed} look="text-warning bg-warning/10">
      <pre className="wrap-anywhere max-h-32 select-text overflow-y-auto whitespace-pre-wrap font-mono text-xs">
        {errors}
      </pre>
      <div className="flex">
        <FixButton item={item} text={gallery.fixBuild(errors)} />
      </div>
    </Notice>
  )
}

/**
 * `look` colours the icon and the background; the inner column sets the text back to the normal
 * foreground. The alert role lets screen readers announce the notice when it appears.
 */
function Notice(props: { uiId: string; title: string; look: string; children: ReactNode }) {
  const { uiId, title, look, children } = props
  return (
    <div role="alert" data-ui-id={uiId} className={cn('flex shrink-0 gap-2.5 border-b px-4 py-3', look)}>
      <TriangleAlert className="mt-0.5 size-4 shrink-0" />
      <div className="flex min-w-0 flex-1 flex-col gap-2 text-foreground">
        <p className="font-medium">{title}</p>
        {children}
      </div>
    </div>
  )
}

/**
 * Hands the given text to the chat, scoped to this effect, and shows a spinner until that is done.
 */
function FixButton({ item, text }: { item: GalleryItem; text: string }) {
  const t = useStrings()
  const failureOf = useFailureOf()
  const [sending, setSending] = useState(false)
  async function send() {
    // Disables the button before the first await, so a second click cannot send the same text
    // again.
    setSending(true)
    try {
      await sendToChat(packScope(item, null), text)
    } catch (error) {
      // A failure ends here as a toast and goes no further, which is why onClick can drop the
      // promise.
      toast.error(failureOf(error, t.chatFailed))
    } finally {
      // Runs after success and failure alike; without it a failed sending would leave the button
      // disabled.
      setSending(false)
    }
  }
  return (
    <Button
      variant="outline"
      size="xs"
      data-ui-id="gallery-fix"
      disabled={sending}
      onClick={() => void send()}
    >
      {sending ? <LoaderCircle className="animate-spin" /> : <Sparkles />}
      {t.gallery.fix}
    </Button>
  )
}
