/*
 * Drives createAutosave against a store that answers only when told to, so answers can come late,
 * fail or swap their order. `open` starts an autosave and answers its first read; after that a
 * test edits, releases entries of `reads` and `writes`, and compares the outcome. An answer takes
 * effect only after `settle`, because promise callbacks must run first. Timers are fake, so the
 * 600 ms delay passes only when advanced.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { type AutosaveStore, createAutosave } from './autosave'

// A file that answers when the test says so.
let file: string
let reads: (() => void)[]
let writes: { text: string; answer: (how?: 'fail' | 'conflict') => void }[]
/**
 * No revision is given, so copies are compared by text and a flush does not wait for earlier
 * saves: two writes can be open at once.
 */
const store: AutosaveStore = {
  read: () => new Promise(resolve => reads.push(() => resolve({ text: file }))),
  write: text =>
    new Promise((resolve, reject) => {
      const answer = (how?: 'fail' | 'conflict') => {
        if (how === 'fail') return reject(new Error('full'))
        if (how !== 'conflict') file = text
        resolve(how === 'conflict' ? how : {})
      }
      writes.push({ text, answer })
    }),
}
const settle = () => vi.advanceTimersByTimeAsync(0)
async function open(text: string, more = {}) {
  file = text
  const autosave = createAutosave(() => store, { delayMs: 600, onChange: () => {}, ...more })
  void autosave.read()
  reads.shift()!()
  await settle()
  return autosave
}
async function fileChanges(autosave: { read(): Promise<void> }, text: string) {
  file = text
  void autosave.read()
  reads.shift()?.()
  await settle()
}

beforeEach(() => {
  vi.useFakeTimers()
  reads = []
  writes = []
  return () => vi.useRealTimers()
})

test('one save, a pause after the last keystroke; typing back to what is saved saves nothing', async () => {
  const doc = await open('')
  for (const text of ['a', 'ab', 'abc']) {
    doc.edit(text)
    // Each edit restarts the 600 ms, so 599 ms after "abc" nothing is written yet.
    await vi.advanceTimersByTimeAsync(599)
  }
  expect(writes).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(writes.map(({ text }) => text)).toEqual(['abc'])
  writes[0]!.answer()
  await settle()
  doc.edit('abcd')
  doc.edit('abc')
  await doc.flush()
  expect(writes).toHaveLength(1)
  expect(doc.unsaved()).toBeNull()
})

test('answers in the wrong order leave the newer text, and its echo does not disturb typing', async () => {
  const doc = await open('')
  doc.edit('one', true)
  doc.edit('two', true)
  writes[1]!.answer()
  await settle()
  // "two" has landed as the second write, so the failure of "one" puts nothing back.
  writes[0]!.answer('fail')
  await settle()
  expect([doc.text(), doc.unsaved()]).toEqual(['two', null])
  doc.edit('two and')
  await fileChanges(doc, 'two')
  expect([doc.body(), doc.isInConflict()]).toEqual(['two and', false])
})

test('a read that a save overtakes is done again', async () => {
  const doc = await open('old')
  void doc.read()
  // The write count goes from 0 to 1 while the read is open, so its "old" is dropped and the read
  // repeated.
  doc.edit('new', true)
  reads.shift()!() // still "old"
  writes[0]!.answer()
  await settle()
  reads.shift()?.()
  await settle()
  expect([doc.body(), doc.isInConflict()]).toEqual(['new', false])
})

test('a change made elsewhere is taken over, unless it meets typed text: then the member chooses', async () => {
  const doc = await open('mine')
  await fileChanges(doc, 'theirs')
  expect(doc.body()).toBe('theirs')

  doc.edit('typed')
  await fileChanges(doc, 'changed')
  expect([doc.body(), doc.isInConflict()]).toEqual(['typed', true])
  // Typing during a conflict sets no timer; resolve later writes this newer text.
  doc.edit('typed on')
  await vi.advanceTimersByTimeAsync(5000)
  expect(writes).toEqual([])
  void doc.resolve('mine')
  await settle()
  expect(writes.map(({ text }) => text)).toEqual(['typed on'])
  writes[0]!.answer()
  await settle()

  doc.edit('more')
  await fileChanges(doc, 'again')
  await doc.resolve('theirs')
  expect([doc.body(), doc.unsaved(), doc.isInConflict()]).toEqual(['again', null, false])
})

test('a save that fails or is refused keeps the text; the next one tries again', async () => {
  const doc = await open('')
  doc.edit('words', true)
  writes[0]!.answer('fail')
  await settle()
  expect(doc.unsaved()?.text).toBe('words')
  void doc.flush()
  writes[1]!.answer('conflict')
  await settle()
  expect([doc.isInConflict(), doc.body()]).toEqual([true, 'words'])
  void doc.resolve('theirs')
  // A refused save brings no copy of the other side, so resolve has to read; the file must change
  // before that read is answered.
  file = 'from the file'
  reads.shift()!()
  await settle()
  expect(doc.body()).toBe('from the file')
})

test('closing saves at once; what could not be saved comes back when the text is opened again', async () => {
  const doc = await open('file')
  doc.edit('last words')
  doc.close()
  expect(writes.map(({ text }) => text)).toEqual(['last words'])
  writes[0]!.answer('fail')
  await settle()

  // The leftover remembers "file" as the text it was typed over. An unchanged file means no
  // conflict, and the delay starts by itself; "changed meanwhile" below raises the question.
  const again = await open('file', { unsaved: doc.unsaved() })
  expect([again.body(), again.isInConflict()]).toEqual(['last words', false])
  await vi.advanceTimersByTimeAsync(600)
  expect(writes.at(-1)!.text).toBe('last words')

  const afterChange = await open('changed meanwhile', { unsaved: doc.unsaved() })
  expect([afterChange.body(), afterChange.isInConflict()]).toEqual(['last words', true])
})
