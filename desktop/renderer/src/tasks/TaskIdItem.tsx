/*
 * A menu row that shows an id, joined with its part number when there is one, and on selection
 * copies that same text and tells in a toast whether it worked.
 */
import { Hash } from 'lucide-react'
import { toast } from 'sonner'
import { DropdownMenuItem } from '../components/ui/dropdownMenu'
import { useCopied } from '../lib/useCopied'
import { useStrings } from '../words/useStrings'

/** Copies the id that a member sends when asking for help. */
export function TaskIdItem({ id, part }: { id: string; part?: number | null }) {
  const t = useStrings()
  // Loose equality catches null and undefined but keeps part 0: id "ab" with part 0 gives "ab-0".
  const fullId = part == null ? id : `${id}-${part}`
  const { copy } = useCopied(() => toast.error(t.idCopyFailed))
  const copyId = async () => {
    if (await copy(fullId)) toast.success(t.taskId.copied(fullId))
  }
  return (
    <DropdownMenuItem data-ui-id="copy-task-id" onSelect={copyId}>
      <Hash />
      {t.taskId.copy}
      <span className="ml-auto pl-4 text-muted-foreground text-xs tabular-nums">{fullId}</span>
    </DropdownMenuItem>
  )
}
