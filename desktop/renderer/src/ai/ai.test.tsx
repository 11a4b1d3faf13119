// @vitest-environment happy-dom
import { act } from 'react'
import { expect, test } from 'vitest'
import { resolvePick } from '../../../../kits/ai-api/aiPick'
import type { AiChoices, AiPick } from '../../../../shared/server/aiChoices'
import { setState } from '../state/appState'
import { control, fakeBridge, isShown, pressKey, show } from '../state/testPage'
import { AiPicker } from './AiPicker'
import { storedAi, useChatAi } from './chatAi'

/**
 * Checks how a stored pick is matched with what the server offers, first on resolvePick alone and
 * then through a mounted picker. The offer holds a provider with two models, one with a single
 * model and one with none, and the default model sits in the second.
 */
const choices: AiChoices = {
  providers: [
    {
      id: 'openai',
      name: 'One',
      models: [
        { id: 'a', name: 'A' },
        { id: 'b', name: 'B' },
      ],
    },
    { id: 'new', name: 'Two', models: [{ id: 'c', name: 'C' }] },
    { id: 'bare', name: 'Three', models: [] },
  ],
  efforts: ['low', 'odd'],
  model: 'c',
  effort: 'low',
}

// Model and effort fall back separately: a missing effort becomes 'low' while model 'b' stays. If
// the default model is gone too, the first one offered is taken, and the last case leaves only the
// provider without models, so nothing resolves.
test.each<{ pick: AiPick | null; offer?: Partial<AiChoices>; resolved: AiPick | null }>([
  { pick: null, resolved: { model: 'c', effort: 'low' } },
  { pick: { model: 'b', effort: 'gone' }, resolved: { model: 'b', effort: 'low' } },
  { pick: { model: 'gone', effort: 'odd' }, resolved: { model: 'c', effort: 'odd' } },
  { pick: null, offer: { model: 'gone' }, resolved: { model: 'a', effort: 'low' } },
  { pick: null, offer: { providers: choices.providers.slice(2) }, resolved: null },
])('pick $pick resolves to $resolved', ({ pick, offer, resolved }) =>
  expect(resolvePick({ ...choices, ...offer }, pick)).toEqual(resolved),
)

const Picker = () => {
  const { setAi, ...chosen } = useChatAi('extract')
  return <AiPicker {...chosen} onChange={setAi} uiId="ai" />
}
const namesShown = () => ['provider', 'model', 'effort'].map(level => control(`ai-${level}`).textContent)

async function choose(level: string, name: string) {
  await pressKey(control(`ai-${level}`), 'Enter')
  const item = [...document.querySelectorAll<HTMLElement>('[role=menuitem]')].find(
    ({ textContent }) => textContent === name,
  )
  await act(async () => item!.click())
}

test('a choice holds for every picker of its kind, and is asked for again when the server is back', async () => {
  const asked: string[] = []
  let status = 0
  fakeBridge({
    api: async (_method, path) => {
      asked.push(path)
      return { status, json: choices }
    },
  })
  await show(<Picker />)
  expect(isShown('ai')).toBe(false)
  status = 200
  // useChatAi asks again whenever this flag changes, and by now the fake server answers with 200.
  await act(async () => setState({ offline: true }))
  expect(asked).toEqual(['/api/chat/ai?kind=extract', '/api/chat/ai?kind=extract'])
  // Model 'c' belongs to 'Two'. What is shown is only the server's default, so nothing has been
  // stored yet.
  expect([namesShown(), storedAi('extract')]).toEqual([['Two', 'C', 'Low'], null])

  await choose('effort', 'odd')
  await choose('provider', 'One')
  // Changing the provider took its first model and kept the effort chosen before.
  expect([namesShown(), storedAi('extract')]).toEqual([['One', 'A', 'odd'], { model: 'a', effort: 'odd' }])
  await choose('provider', 'Three') // offers nothing to change to
  expect([namesShown()[0], storedAi('chat')]).toEqual(['One', null])
})
