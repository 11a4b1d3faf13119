/*
 * Runs the preferences against real files in a temporary folder and compares the record in memory
 * with the text on disk. The tests pin down when a write happens: at creation only if no device id
 * could be read, and after the page's wishes only once `save` is called. The last test needs no
 * file, as the language is worked out from its arguments alone.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createPreferences, resolveLang } from './preferences'

let file = ''
// Only the folder is made; `prefs.json` does not exist until a test or the code writes it.
beforeEach(() => {
  file = join(mkdtempSync(join(tmpdir(), 'lumaquill-')), 'prefs.json')
})
afterEach(() => rmSync(join(file, '..'), { recursive: true, force: true }))

const stored = () => JSON.parse(readFileSync(file, 'utf8'))

// The second text breaks off inside a key. Its device id can still be seen, but the whole text
// fails to parse, so a new id is expected and not `d-1`.
test.each([{ text: null }, { text: '{"lang":"en","deviceId":"d-1","pro' }])(
  'a missing or cut-off file gives the defaults and a new device id, kept from then on ($text)',
  ({ text }) => {
    if (text) writeFileSync(file, text)
    const prefs = createPreferences(file).current()
    expect(stored()).toEqual({
      lang: 'system',
      theme: 'system',
      askBeforeCommands: false,
      deviceId: expect.stringMatching(/^[0-9a-f-]{36}$/),
      projectsRoot: null,
      localAi: null,
    })
    // The id is random, so a second reading can equal the first only if the first one was saved.
    expect(createPreferences(file).current()).toEqual(prefs)
  },
)

// The device id is there, so creation does not save, and even the unknown `x` stays in the file.
// The string "true" is not the boolean and reads as false.
test('values out of range read as defaults without a write', () => {
  const text = '{"lang":"fr","theme":1,"deviceId":"d-1","askBeforeCommands":"true","projectsRoot":"/p","x":1}'
  writeFileSync(file, text)
  expect(createPreferences(file).current()).toEqual({
    lang: 'system',
    theme: 'system',
    deviceId: 'd-1',
    projectsRoot: '/p',
    askBeforeCommands: false,
    localAi: null,
  })
  expect(readFileSync(file, 'utf8')).toBe(text)
})

// `take` changes memory only, hence the `save` before the file is read. `deviceId` is not among
// the fields it looks at, and a wish that is no record leaves `dark` as it was.
test('the page changes three fields and only to allowed values', () => {
  const preferences = createPreferences(file)
  const { deviceId } = preferences.current()
  const wish = { lang: 'fr', theme: 'dark', deviceId: 'mine', askBeforeCommands: 1 }
  expect(preferences.take(wish)).toEqual({ lang: 'system', theme: 'dark', askBeforeCommands: false })
  preferences.save()
  expect(stored()).toMatchObject({ theme: 'dark', deviceId })
  expect(preferences.take('nonsense').theme).toBe('dark')
})

test.each([
  { lang: 'system', languages: ['ZH-Hant-TW', 'en'], resolved: 'zh' },
  { lang: 'system', languages: [], resolved: 'en' },
  { lang: 'en', languages: ['zh'], resolved: 'en' },
] as const)('$lang with $languages is $resolved', ({ lang, languages, resolved }) => {
  // `as const` makes the lists readonly, while `resolveLang` asks for a plain array, so it gets a
  // copy.
  expect(resolveLang(lang, [...languages])).toBe(resolved)
})
