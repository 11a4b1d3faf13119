/*
 * Tests how effects get keywords and names from an AI when the library is listed. Each test puts
 * effects into a test library, lists them to make questions go out, and answers those questions by
 * hand at a moment of its choosing. That lets a test change files or metadata while a question is
 * still open, then check what was written and whether the next listing asks again.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../../../shared/narrow'
import type { ServerAnswer } from '../../../bridge/account'
import { testLibrary } from '../testLibrary'
import type { Question } from './describeEffects'
import { readMeta } from './effectFiles'
import { writeInfo } from './folderActions'
import { describeKey } from './sourceHash'

afterEach(() => void vi.useRealTimers())

/** An AI that answers when the test says so. Its effects need no player, and so no pictures. */
function describedLibrary() {
  const asked: { folder: string; prompt: string; answer: (text: string | null) => Promise<void> }[] = []
  const sent: JsonRecord[] = []
  const library = testLibrary({
    async callServer(_method: string, path: string, body?: unknown): Promise<ServerAnswer> {
      if (path !== '/api/effects/describe-prompt') return { status: 200, json: {} }
      sent.push(body as JsonRecord)
      return { status: 200, json: { prompt: `Describe ${(body as JsonRecord).name}`, keywords: true } }
    },
  })
  const ai = {
    on: true,
    isOn: () => ai.on,
    ask: ({ folder, prompt }: Question) =>
      new Promise<string | null>(resolve => {
        // Resolving only starts what waits for the answer. The turn of setImmediate lets that work
        // run before the test reads the metadata.
        const answer = async (text: string | null) => {
          resolve(text)
          await new Promise(setImmediate)
        }
        asked.push({ folder, prompt, answer })
      }),
  }
  const effects = library.start({ ai })
  function put(name: string, meta: JsonRecord = {}) {
    const { dir } = library.put(name, { meta })
    // Without this source buildNeeded answers null, so no build starts for these effects.
    rmSync(join(dir, 'src/Live.tsx'))
    return dir
  }
  // Gives the names of all questions since the start, not just the new ones: a length that stays
  // the same means that nothing more was asked.
  const list = async () => {
    await effects.listEffects('en')
    await new Promise(setImmediate)
    return asked.map(({ prompt }) => prompt.replace('Describe ', ''))
  }
  return { put, list, asked, sent, ai }
}
/**
 * The words before the JSON are on purpose: the tags must be found inside a chatty reply.
 */
const answer = (...tags: string[]) => `Here it is: {"tags": ${JSON.stringify(tags)}, "kind": "flower"}`

test('three effects at once are described, each by what it shows', async () => {
  const { put, list, asked, sent, ai } = describedLibrary()
  const dirs = ['A', 'B', 'C', 'D'].map(name => put(name))
  const cue = { id: 'e', class: 'effect', start: 0, end: 1 }
  const cues = [
    {
      ...cue,
      words: [
        ['Good', 0],
        ['day', 1],
      ],
    },
    { ...cue, lines: [{ text: 'One' }, 'two'], ring: 5 },
  ]
  // The two cues cover the shapes that texts come in: timed words are joined by spaces, lines by
  // slashes whether they are records or plain strings, and the number 5 becomes the text '5'.
  writeFileSync(join(dirs[0]!, 'content.json'), JSON.stringify({ cues }))
  ai.on = false
  expect(await list()).toEqual([])
  ai.on = true
  // D has to wait, as three questions are open.
  expect(await list()).toEqual(['A', 'B', 'C'])
  expect(sent[0]).toEqual({
    name: 'A',
    group: '',
    type: 'A',
    summary: '',
    texts: ['Good day', 'One / two', '5'],
    holds: expect.any(Array),
    canvas: { width: 100, height: 100 },
    image: '',
    names: 'en',
    keywords: 1,
  })
  await asked[0]!.answer(answer('title', 'x'))
  // A tag with a known translation is stored in Chinese, its English form kept under i18n: 'title'
  // becomes 标题. The unknown 'x' stays as it came.
  expect(readMeta(dirs[0]!)).toMatchObject({
    keywords: ['标题', 'x'],
    kind: 'flower',
    describedBy: 'ai',
    describedFrom: describeKey(dirs[0]!),
    i18n: { zh: {}, en: { 标题: 'title' } },
  })
  expect(await list()).toEqual(['A', 'B', 'C', 'D'])
})

test('a failed description rests for ten minutes, unless the effect changes', async () => {
  const { put, list, asked } = describedLibrary()
  const dir = put('A')
  await list()
  // An empty list of tags counts as a failure, so nothing is marked as described and the next
  // listing doesn't ask again.
  await asked[0]!.answer('no keywords: {"tags": []}')
  expect(readMeta(dir)).not.toHaveProperty('describedBy')
  expect(await list()).toHaveLength(1)
  writeFileSync(join(dir, 'src/Effect.tsx'), 'changed')
  expect(await list()).toHaveLength(2)
  // Changed once more while it is looked at: what is written is known to be old.
  writeFileSync(join(dir, 'src/Effect.tsx'), 'changed again')
  await asked[1]!.answer(answer('title'))
  expect(readMeta(dir)?.keywords).toEqual(['标题'])
  // The answer was stored, but it belongs to the sources before the last change, so a third
  // question goes out at once.
  expect(await list()).toHaveLength(3)
  await asked[2]!.answer(null)
  // Eleven minutes pass the rest of ten. Only Date is faked, because list and answer need a real
  // setImmediate to go on.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * 60_000 })
  expect(await list()).toHaveLength(4)
})

test('what the member said stays', async () => {
  const { put, list, asked } = describedLibrary()
  const names = { zh: { Title: '大标题', old: '旧' }, en: { 标题: 'Headline' } }
  const [named, own] = [put('Title', { keywords: ['标题', 'old'], i18n: names }), put('Own')]
  // Described by the member, so no question is asked about it.
  put('Members own', { describedBy: 'member', keywords: ['x'] })
  // Described by the AI but without a describedFrom: it is taken as current and gets today's key
  // instead of a question.
  const adopted = put('Old', { describedBy: 'ai', keywords: ['title'] })
  expect(await list()).toEqual(['Own', 'Title'])
  expect(readMeta(adopted)?.describedFrom).toBe(describeKey(adopted))

  // The member writes while the question about this effect is open, so the late answer must not
  // replace their words.
  writeInfo(own, { describedBy: 'member', description: 'Mine' })
  // Slips a Chinese name into the reply, which for 'Title' competes with the member's 大标题.
  for (const { answer: give } of asked) await give(answer('bounce').replace('{', '{"names": {"zh": "标"}, '))
  expect(readMeta(own)).toMatchObject({ describedBy: 'member', description: 'Mine' })
  // The keywords are replaced by the new ones, yet the member's name for the effect outlasts the
  // one in the answer.
  expect(readMeta(named)).toMatchObject({
    keywords: ['弹跳'],
    i18n: { zh: { Title: '大标题' }, en: { 弹跳: 'bounce' } },
  })
})
