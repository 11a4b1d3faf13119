/*
 * Runs small Node scripts in place of the system's recognisers, to check which answers recognize
 * and subjects accept and what they give back otherwise. textHost is asked for a system by name,
 * so the outcome does not hang on the one that runs the tests.
 */
import { expect, test } from 'vitest'
import { type Host, recognize, subjects, textHost } from './osHosts'

const line = { text: '你好', confidence: 0.8, x: 0.1, y: 0.2, w: 0.3, h: 0.04 }
const hostThat = (script: string, input?: string): Host => ({
  program: process.execPath,
  args: ['-e', script],
  mostBytes: 10_000,
  input,
})
/**
 * Stringified twice: once into the JSON to print, once more into a string literal for the script.
 */
const prints = (answer: unknown) => hostThat(`console.log(${JSON.stringify(JSON.stringify(answer))})`)

test('an answer counts when it has a list for each picture', async () => {
  expect(await recognize(['a', 'b'], prints([[line], []]))).toEqual([[line], []])
  expect(
    await subjects(
      [
        ['a', 'm'],
        ['b', 'n'],
      ],
      prints([['m-1.png'], []]),
    ),
  ).toEqual([['m-1.png'], []])
  // One entry for two pictures, JSON that is no list, a failed exit, and 20000 characters where
  // mostBytes allows 10000.
  const bad = [
    prints([[line]]),
    prints('text'),
    hostThat('process.exit(1)'),
    hostThat('console.log("x".repeat(20000))'),
  ]
  for (const host of [...bad, { ...hostThat(''), program: '/no/such/program' }]) {
    expect(await recognize(['a', 'b'], host)).toBeNull()
    expect(
      await subjects(
        [
          ['a', 'm'],
          ['b', 'n'],
        ],
        host,
      ),
    ).toEqual([[], []])
  }
  // The host would print a fitting empty list, but without files it is not asked.
  expect(await recognize([], prints([]))).toBeNull()
})

test('Windows hears of pictures in ASCII, whatever their names', async () => {
  const files = ['C:\\视频\\标题 é.png']
  const { args, input } = textHost(files, 'windows')!
  const script = Buffer.from(args.at(-1)!, 'base64').toString('utf16le')
  expect(script).toContain('OcrEngine')
  expect(args.join(' ').length).toBeLessThan(8000) // the longest command line that every Windows takes
  expect(input).toMatch(/^[\x20-\x7e]+$/)
  expect(JSON.parse(input!)).toEqual(files)
  // Sends its input back as the second picture's masks, which shows that the escaped names arrive
  // unchanged.
  const echo = 'process.stdin.on("data", text => console.log(JSON.stringify([[], JSON.parse(text)])))'
  expect(
    await subjects(
      [
        ['', ''],
        ['', ''],
      ],
      hostThat(echo, input),
    ),
  ).toEqual([[], files])
})

test('a system that reads nothing starts nothing', async () => {
  expect(textHost(['a'], 'linux')).toBeNull()
})
