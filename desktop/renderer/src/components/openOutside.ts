import { toast } from 'sonner'
import { langNow } from '../state/lang'
import { stringsFor } from '../words/useStrings'

/** For what the system's file manager shows: the file may be gone by now, or its disk unplugged. */
export async function openOutside(opening: Promise<boolean>) {
  if (!(await opening)) toast.error(stringsFor(langNow()).folderFailed.open)
}
