// @vitest-environment happy-dom
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { parseTemplate } from '../player/pack'
import { control, fakeBridge, show } from '../state/testPage'
import { GalleryEditor } from './GalleryEditor'

// Only the player is replaced, by one that draws nothing. The rest of the module has to stay real,
// since GalleryEditor takes EffectLayout from it and the fields are drawn inside that.
vi.mock('../player/EffectPlayer', async original => ({
  ...(await original<object>()),
  EffectPlayer: () => null,
}))

test('texts keep their rows, and what is typed after a save goes on in the same one', async () => {
  fakeBridge({ ryAddress: address => address })
  const module = { name: 'Titles', assets: ['public/first.png', 'public/second.png'] }
  const template = parseTemplate(JSON.stringify({ effects: [{ class: 'title', name: 'Title', module }] }))!
  const cues = ['first', 'second'].map(name => ({
    id: `title_${name}`,
    class: 'title',
    start: 0,
    end: 1,
    text: `${name}\nrow`,
  }))
  const read = (key: string) => (
    <GalleryEditor
      effectId="a1b2c3d4e5"
      folder="Titles"
      cls="title"
      info={null}
      still={null}
      onSaved={async () => {}}
      files={{ key, id: 'a1b2c3d4e5', version: '', template, cues }}
    />
  )
  const render = await show(read('before'))
  const text = () => (control('gallery-field-text') as HTMLInputElement).value
  // The row break must survive, which it does only in a field of several lines.
  expect(text()).toBe('first\nrow')
  await act(async () => document.querySelector<HTMLElement>('[title="public/second.png"]')!.click())
  expect(text()).toBe('second\nrow')
  // A new key stands for files that were read again. The editor drops the original picture then
  // but keeps the chosen cue, so the field must not fall back to the first one.
  await render(read('after'))
  expect(text()).toBe('second\nrow')
})
