/*
 * Draws short made-up videos as SVG, a still at a time, and checks which lines of writing
 * `findSegments` reads from them and when each comes and goes. A row of the table gives a function
 * from seconds to markup, which is laid over the moving `street`, turned into JPEG files in a
 * shared temporary folder and handed over with their times. The drawing depends on nothing but the
 * time, so every run sees the same pictures.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, expect, test } from 'vitest'
import { findSegments } from './findSegments'

/**
 * The cases share this folder, so the file names below carry the name of the case as well as the
 * time.
 */
const dir = mkdtempSync(join(tmpdir(), 'eyes-'))
afterAll(() => rmSync(dir, { recursive: true }))

/** People and cars, more or less: they come and go while anything else shows. */
function street(seconds: number): string {
  const passing = Array.from({ length: 14 }, (_, index) => {
    // Wraps at 760 and starts at -60, so a shape leaves on the right before it returns on the
    // left. Speeds run from 20 to 111 pixels a second: shape 2 at 10 seconds gives (194 + 340) %
    // 760 - 60 = 474.
    const x = ((index * 97 + seconds * (20 + index * 7)) % 760) - 60
    const color = ['#d8d3c8', '#3b3f46', '#7c4a3a', '#9aa7ad'][index % 4]
    return `<rect x="${x}" y="${(index * 53) % 330}" width="${24 + index * 3}" height="${50 - index}" rx="9" fill="${color}"/>`
  })
  return `<rect width="640" height="360" fill="#7d8075"/>${passing.join('')}`
}

/**
 * The stroke is painted first and the fill over it; the other way round, half of its width would
 * eat into the letters.
 */
const outlined = (text: string, y = 330) =>
  `<text x="320" y="${y}" font-family="sans-serif" font-weight="700" font-size="27" text-anchor="middle" fill="#fff" stroke="#000" stroke-width="4" paint-order="stroke">${text}</text>`

const digit = (count: number) =>
  `<text x="320" y="220" font-family="sans-serif" font-weight="700" font-size="110" text-anchor="middle" fill="#fff" stroke="#000" stroke-width="8" paint-order="stroke">${count}</text>`

/**
 * Plate and name share one group, so they slide as one. The plate is 300 wide, so an x of -300
 * puts it just outside the picture.
 */
const lowerThird = (x: number) =>
  `<g transform="translate(${x})"><rect y="270" width="300" height="44" fill="#1030aa"/><text x="14" y="300" font-family="sans-serif" font-weight="700" font-size="24" fill="#fff">Anna Berg Stockholm</text></g>`

/** Dark things reach into the room of a paler title, and stay when it goes. */
const overCaps = (isThere: boolean) =>
  `<rect width="640" height="360" fill="#b0aca4"/>${isThere ? '<text x="320" y="122" font-family="sans-serif" font-weight="700" font-size="40" text-anchor="middle" fill="#30d030">Fresh bottles</text>' : ''}
  ${[190, 410].map(x => `<rect x="${x}" y="112" width="20" height="60" fill="#0a1060"/>`).join('')}`

/** Seen by somebody who holds the camera in the hand. */
const sign = (seconds: number) =>
  `<g transform="translate(${40 * Math.sin(2 * seconds)} ${3 * Math.sin(5 * seconds)})">
  <rect x="-60" y="-60" width="760" height="480" fill="#8d8a80"/>
  ${Array.from({ length: 40 }, (_, index) => `<rect x="${(index * 151) % 640}" y="${(index * 67) % 350}" width="30" height="${9 + (index % 5) * 4}" fill="#5c6a58"/>`).join('')}
  <rect x="180" y="120" width="270" height="60" fill="#204030"/><text x="200" y="164" font-family="sans-serif" font-weight="700" font-size="36" fill="#fff">Town Hall</text></g>`

const words = ['never', 'stop', 'moving', 'because', 'nothing', 'waits']

const typed = 'I told him not to touch it'
/**
 * Fifteen letters a second from second 1: at 2 seconds 15 of the 26 stand there, and the text is
 * whole shortly before 2.8. The `Math.max` matters, as a negative end would make `slice` count
 * from the back.
 */
const typedUntil = (seconds: number) =>
  `<text x="90" y="180" font-family="monospace" font-size="26" fill="#fff" stroke="#000" stroke-width="4" paint-order="stroke">${typed.slice(0, Math.max(0, (seconds - 1) * 15))}</text>`

type Shown = { name: string; every: number; until: number; at: (seconds: number) => string; lines: unknown[] }
/**
 * `closeTo` accepts a gap below half of 10 to the minus digits, so this logarithm turns `room`
 * into the gap itself: 0.45 seconds. Some room is needed because `spanOf` sets a start half a step
 * before the first still, such as 0.9 for a word first seen at 1.
 */
const near = (seconds: number, room = 0.45) => expect.closeTo(seconds, -Math.log10(2 * room))
test.each<Shown>([
  {
    name: 'what slides in says all its words, where it rests',
    every: 0.2,
    until: 7,
    // Comes to rest at x = 30 after 1.1 seconds of sliding, at 3.1. The name then starts at 44 of
    // 640 pixels, about 0.07, within the 0.05 that one digit allows around 0.06.
    at: t => (t < 2 || t > 6 ? '' : lowerThird(Math.min(30, -300 + (t - 2) * 300))),
    lines: [
      {
        text: 'Anna Berg Stockholm',
        from: near(2.3),
        to: near(6),
        box: expect.objectContaining({ x: expect.closeTo(0.06, 1) }),
      },
    ],
  },
  {
    name: 'captions that change every second are read one by one',
    every: 0.2,
    until: 6,
    at: t => outlined(words[Math.floor(t)] ?? ''),
    lines: words.map((text, second) => ({ text, from: near(second), to: near(second + 1) })),
  },
  {
    name: 'what is typed letter by letter is one text',
    every: 0.2,
    until: 6,
    at: t => (t < 5.5 ? typedUntil(t) : ''),
    lines: [{ text: typed, from: near(1), to: near(5.5) }],
  },
  {
    name: 'short titles of a long video are seen on a single still',
    every: 3.6,
    until: 180,
    // The first title shows between 20 and 24 seconds, and of the stills at 18, 21.6 and 25.2 just
    // the middle one meets it. With steps this wide no times are expected, only the texts.
    at: t => (t % 60 > 20 && t % 60 < 24 ? outlined(`Part ${1 + Math.floor(t / 60)}`, 180) : ''),
    lines: [1, 2, 3].map(part => ({ text: `Part ${part}` })),
  },
  {
    name: 'a title goes, though dark things before which it stood stay',
    every: 0.2,
    until: 5,
    at: t => overCaps(t > 1 && t < 4),
    lines: [
      { text: 'Fresh bottles', from: near(1), to: near(4), color: expect.stringMatching(/^#3.[CD].3.$/) },
    ],
  },
  {
    name: 'what stands on a sign is filmed, and what is laid over it is not',
    every: 0.2,
    until: 6,
    // The caption is drawn outside the swaying group, so it stays put on the screen while "Town
    // Hall" moves with the scenery and must not be reported.
    at: t => sign(t) + (t > 1 && t < 4 ? outlined('On our way', 320) : ''),
    lines: [{ text: 'On our way', from: near(1), to: near(4) }],
  },
  {
    name: 'a countdown is one title',
    every: 0.2,
    until: 5,
    // Seconds 1, 2 and 3 show 3, 2 and 1. The digits are tall enough to pass the height test in
    // `isFixture`, which drops small lines made of digits alone.
    at: t => (t >= 1 && t < 4 ? digit(4 - Math.floor(t)) : ''),
    lines: [3, 2, 1].map((text, second) => ({
      text: String(text),
      from: near(second + 1),
      to: near(second + 2),
    })),
  },
  { name: 'a video without any', every: 0.2, until: 6, at: () => '', lines: [] },
])('$name', async ({ name, every, until, at, lines }) => {
  const stills = []
  for (let seconds = 0; seconds < until; seconds += every) {
    const path = join(dir, `${name} ${seconds.toFixed(1)}.jpg`)
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="360">${street(seconds)}${at(seconds)}</svg>`
    writeFileSync(path, await sharp(Buffer.from(svg)).jpeg({ quality: 85 }).toBuffer())
    stills.push({ path, seconds })
  }
  const found = await findSegments(stills, { fromSeconds: 0, toSeconds: until }, { names: 'en' })
  // `toMatchObject` ignores further fields but compares the length of arrays, so one line too many
  // fails, and an empty list demands that nothing was read.
  expect(found.flatMap(({ seen }) => seen.lines)).toMatchObject(lines)
  // All lines of a case must end up in one segment, even six captions or three digits; without
  // lines there must be no segment, not even one for a shape from the street.
  expect(found.length).toBe(Math.min(1, lines.length))
})
