// Adds effects to the lines of a subtitle file that the member has, where speech is not recognised.
import { toast } from 'sonner'
import type { AiPick } from '../../../../../shared/server/aiChoices'
import { bridge } from '../../state/bridge'
import type { Strings } from '../../words/tables'
import { runProject } from './finderCalls'

export async function runWithSubtitles(id: string, ai: AiPick | null, t: Strings) {
  const picked = await bridge().subtitlesPick()
  if (picked.ok) await runProject(id, undefined, ai, picked.subtitles.text)
  else if (picked.error !== 'cancelled') toast.error(t.gallery.srt.importFailed[picked.error])
}
