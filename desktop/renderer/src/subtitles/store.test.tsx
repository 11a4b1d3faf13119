// @vitest-environment happy-dom
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { fakeBridge, show } from '../state/testPage'
import { importSubtitles, resetSubtitles, STANDARD, useSubtitles } from './store'

const Name = () => useSubtitles().name ?? 'standard'

test('the standard file', () => {
  expect(STANDARD.lines.length).toBe(12)
  expect(STANDARD.length).toBe(36.5)
  expect(STANDARD.lines[6]!.text).toBe('Two rows are fine too:\nthis is the second row.')
})

// Two components read the store, so each check shows whether both follow it.
test('the file in use is shared, kept and changed for all', async () => {
  const text = '1\n00:01 --> 00:02\nHi\n'
  const subtitlesRead = vi.fn(async () => ({ name: 'Kept', text }))
  // Read only when an import is called, so a later assignment changes what the next import
  // answers.
  let answer: object = { ok: false, error: 'empty' }
  fakeBridge({ subtitlesRead, subtitlesImport: async () => answer as never, subtitlesClear: async () => {} })
  const page = () => document.body.textContent
  await show(
    <>
      <Name /> <Name />
    </>,
  )
  expect(page()).toBe('Kept Kept')
  // The second component shares the first one's read.
  expect(subtitlesRead).toHaveBeenCalledTimes(1)

  // A refused import passes its error on and leaves the file in use.
  expect(await importSubtitles()).toEqual(answer)
  expect(page()).toBe('Kept Kept')
  answer = { ok: true, subtitles: { name: 'New', text } }
  // `act` lets both components render the new name before the page is read.
  await act(async () => expect(await importSubtitles()).toEqual({ ok: true, lines: 1 }))
  expect(page()).toBe('New New')
  await act(resetSubtitles)
  expect(page()).toBe('standard standard')
})
