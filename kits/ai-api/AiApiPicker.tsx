/*
 * Turns the server's choices and the current pick into the three levels of an AiPicker. It holds
 * no state: a choice goes to onChange as a whole new AiPick, and the boxes change once the caller
 * passes that back as ai. A pick does not name its provider, which is worked out from the model.
 */
import type { AiChoices, AiPick } from '../../shared/server/aiChoices'
import { AiProviderIcon } from '../ai-icons/AiProviderIcon'
import { AiPicker } from '../ai-picker/AiPicker'
import { offersModel } from './aiPick'

export type AiPickerWords = {
  picker: string
  provider: string
  model: string
  effort: string
  efforts: Record<string, string>
}

/** Provider, model and effort. Nothing until the choices are known. */
export function AiApiPicker(props: {
  choices: AiChoices | null
  ai: AiPick | null
  onChange: (pick: AiPick) => void
  words: AiPickerWords
  disabled?: boolean
  uiId?: string
}) {
  const { choices, ai, onChange, words, disabled, uiId = 'ai-api' } = props
  // The first provider that offers the model counts as chosen, so a model id listed by two shows
  // under the earlier one. A model that nobody offers hides the picker.
  const provider = ai && choices?.providers.find(provider => offersModel(provider, ai.model))
  if (!choices || !ai || !provider) return null
  return (
    <AiPicker
      label={words.picker}
      disabled={disabled}
      uiId={uiId}
      levels={[
        {
          key: 'provider',
          label: words.provider,
          value: provider.id,
          options: choices.providers.map(({ id, name }) => ({
            id,
            name,
            icon: <AiProviderIcon providerId={id} />,
          })),
          onPick: id => {
            const picked = choices.providers.find(provider => provider.id === id)
            // Picking a provider means taking its first model. If it has none, the old model
            // stays, and with it the old provider.
            onChange({ ...ai, model: picked?.models[0]?.id ?? ai.model })
          },
        },
        {
          key: 'model',
          label: words.model,
          value: ai.model,
          options: provider.models.map(({ id, name }) => ({ id, name })),
          onPick: model => onChange({ ...ai, model }),
        },
        {
          key: 'effort',
          label: words.effort,
          value: ai.effort,
          options: choices.efforts.map(id => ({ id, name: words.efforts[id] ?? id })),
          onPick: effort => onChange({ ...ai, effort }),
        },
      ]}
    />
  )
}
