/*
 * Gives the shared picker its words in the member's language and passes everything else through.
 */
import { AiApiPicker } from '../../../../kits/ai-api/AiApiPicker'
import type { AiChoices, AiPick } from '../../../../shared/server/aiChoices'
import { useStrings } from '../words/useStrings'

export function AiPicker(props: {
  choices: AiChoices | null
  ai: AiPick | null
  onChange: (pick: AiPick) => void
  disabled?: boolean
  uiId?: string
}) {
  const t = useStrings()
  // The props come after the default id, so a caller's own uiId wins.
  return (
    <AiApiPicker
      uiId="chat-ai"
      {...props}
      words={{
        picker: t.aiPicker,
        provider: t.aiProvider,
        model: t.aiModel,
        effort: t.aiEffort,
        efforts: t.aiEfforts,
      }}
    />
  )
}
