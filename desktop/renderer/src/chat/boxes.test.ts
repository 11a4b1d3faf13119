// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import type { ChatChip } from '../../../../shared/server/chat'
import { getState, setState } from '../state/appState'
import { forgetMember } from '../state/member'
import { addChip, emptyBox, enterBox, unsentBoxes } from './boxes'

const chip = (id: string): ChatChip => ({ kind: 'location', id, label: id })
const image = (id: string) => ({ id, name: id, type: 'image/png', data: '', src: `blob:${id}` })
/**
 * The composer as three short strings: the draft, the chip ids and the picture ids, so `['for a',
 * '1', 'i']` is one of each.
 */
const composer = () => {
  const { draft, chips, images } = getState()
  return [draft, chips.map(({ id }) => id).join(), images.map(({ id }) => id).join()]
}

beforeEach(() => {
  vi.spyOn(URL, 'revokeObjectURL').mockReturnValue()
  // Clearing the storage is not enough: which box is on show and the pictures put aside live in
  // module variables, and this resets them between tests.
  forgetMember(null)
  localStorage.clear()
  setState({ chatOpen: true })
})

test('each conversation keeps its own words, chips and pictures', () => {
  enterBox('a')
  setState({ draft: 'for a', chips: [chip('1')], images: [image('i')] })
  enterBox('b')
  expect(composer()).toEqual(['', '', ''])
  // Spaces alone are not words, so `b` is not kept and the count below is 1.
  setState({ draft: '  ' })
  enterBox('a')
  expect(composer()).toEqual(['for a', '1', 'i'])
  expect(unsentBoxes()).toBe(1)
})

test('only what was sent goes; what came meanwhile stays, in the conversation that it was for', () => {
  enterBox('a')
  const sent = { draft: 'Make it red', chips: [chip('1')], images: [image('i')] }
  setState(sent)
  // Typed while the message is on its way. Cutting the sent text off the front leaves ` and big`,
  // and chip 1 goes although it is a new object, because chips are compared by kind and id.
  setState({ draft: 'Make it red and big', chips: [chip('1'), chip('2')] })
  emptyBox('a', sent)
  expect(composer()).toEqual([' and big', '2', ''])

  setState({ draft: 'next', chips: [] })
  enterBox('b')
  setState({ draft: 'for b' })
  // By now `a` is put aside, so its stored box is emptied and the composer, which holds the words
  // for `b`, must not change.
  emptyBox('a', { draft: 'next', chips: [], images: [] })
  expect(composer()[0]).toBe('for b')
  enterBox('a')
  expect(composer()).toEqual(['', '', ''])
})

test('what is added while the chat is closed joins the conversation that it opens on', () => {
  enterBox('a')
  setState({ draft: 'words ', chips: [chip('1')] })
  enterBox('b')
  setState({ chatOpen: false })
  // The first chip added to the closed chat puts `b` aside and opens an empty `next` box; the
  // other two join that one, where the repeated chip 2 counts once.
  addChip(chip('1'))
  addChip(chip('2'))
  addChip(chip('2'))
  expect(getState().chatOpen).toBe(true)
  enterBox('a')
  // Chip 1 was in `a` already and is not doubled. The space after `words` is trimmed, and none is
  // added because no draft came along.
  expect(composer()).toEqual(['words', '1,2', ''])
})

test('signing out leaves nothing', () => {
  enterBox('a')
  setState({ draft: 'secret' })
  // Moving on to `b` puts the words of `a` into the kept drafts, so the test covers those as well
  // as the composer.
  enterBox('b')
  forgetMember(null)
  expect(unsentBoxes()).toBe(0)
  enterBox('a')
  expect(composer()[0]).toBe('')
})
