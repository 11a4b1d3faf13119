// What stands where a file or folder has nothing to show.
import { ExternalLink } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../../../../kits/cn'
import { Button } from '../../components/ui/button'
import { useStrings } from '../../words/useStrings'
import { filled } from './folderWords'

/**
 * The box for every such state, with an optional action below the sentence. The status role lets
 * screen readers announce it when it appears. Elsewhere fills it with a button, while the
 * project's folder uses it bare for a failed read. Classes from the caller come last, so they can
 * settle its size and margins.
 */
export const ContentState = (props: { title: string; className?: string; children?: ReactNode }) => (
  <div
    role="status"
    className={cn(
      'flex flex-col items-center justify-center gap-3 rounded-lg border border-dashed p-6 text-center',
      props.className,
    )}
  >
    <p className="wrap-anywhere text-muted-foreground">{props.title}</p>
    {props.children}
  </div>
)

/** A file that only its own application can show. */
export function Elsewhere({ name, onOpen }: { name: string; onOpen: () => void }) {
  const t = useStrings().folder
  return (
    <ContentState className="m-3 flex-1 self-stretch" title={filled(t.cantPreview, { name })}>
      <Button variant="outline" data-ui-id="folder-files-open-default" onClick={onOpen}>
        <ExternalLink />
        {t.openWithDefault}
      </Button>
    </ContentState>
  )
}
