/*
 * Checks how fonts are read, listed, imported, exported and served, partly on the real Anton font
 * and partly on tiny fonts built in memory. fontOf writes a font with little more than names and a
 * style, collectionOf packs several into one file, and facesIn hands such a buffer to facesOf
 * without touching the disk. Tests that need folders call workspace, which lays out a fresh root
 * in one shared temporary directory and wires the caption fonts to a fake shell, dialog and clock.
 */
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, expect, test } from 'vitest'
import { createCaptionFonts, parseChoice } from './captionFont'
import { createFontFamilies } from './fontFamilies'
import { coverageOf, faceBytes, facesOf, fontAbilities, glyphsAt } from './fontFile'

const dir = mkdtempSync(join(tmpdir(), 'fonts-'))
afterAll(() => rmSync(dir, { recursive: true }))
const antonFile = fileURLToPath(new URL('../../../shared/fonts/Anton-Regular.ttf', import.meta.url))
const anton = readFileSync(antonFile)

type Name = { platform: number; language: number; id: number; text: string }
/**
 * Language 1033 is the one preferenceOf ranks 0, so by default such a name wins over every other
 * record of its id.
 */
const windows = (id: number, text: string, language = 1033): Name => ({ platform: 3, language, id, text })

/** A font of nothing but names and a weight, its offsets counted from `base`. */
function fontOf(names: Name[], weight = 400, base = 0, more: [string, Buffer][] = []): Buffer {
  // Six bytes of header, then twelve for each record; the texts follow at once, so the storage
  // offset equals the length of this buffer, 66 for five names.
  const records = Buffer.alloc(6 + names.length * 12)
  records.writeUInt16BE(names.length, 2)
  records.writeUInt16BE(records.length, 4)
  let storage = Buffer.alloc(0)
  names.forEach(({ platform, language, id, text }, index) => {
    const bytes = platform === 1 ? Buffer.from(text, 'latin1') : Buffer.from(text, 'utf16le').swap16()
    // storage.length is taken before the text is appended, so it is the place where this very text
    // begins.
    const fields = [platform, platform === 1 ? 0 : 1, language, id, bytes.length, storage.length]
    for (const [at, field] of fields.entries()) records.writeUInt16BE(field, 6 + index * 12 + at * 2)
    storage = Buffer.concat([storage, bytes])
  })
  // styleOf ignores a table shorter than 64 bytes. Bit 0 at offset 62 makes every font built here
  // italic, which is why the expectations below say so.
  const style = Buffer.alloc(64)
  style.writeUInt16BE(weight, 4)
  style.writeUInt16BE(1, 62)
  const tables: [string, Buffer][] = [['OS/2', style], ['name', Buffer.concat([records, storage])], ...more]
  const head = Buffer.alloc(12 + tables.length * 16)
  head.writeUInt32BE(0x00010000, 0)
  head.writeUInt16BE(tables.length, 4)
  // Table offsets count from the start of the whole file, not of the face, so a face inside a
  // collection must know its base beforehand.
  let offset = base + head.length
  tables.forEach(([tag, bytes], index) => {
    head.write(tag, 12 + index * 16, 'latin1')
    head.writeUInt32BE(offset, 12 + index * 16 + 8)
    head.writeUInt32BE(bytes.length, 12 + index * 16 + 12)
    offset += bytes.length
  })
  return Buffer.concat([head, ...tables.map(([, bytes]) => bytes)])
}

function collectionOf(...makers: ((base: number) => Buffer)[]): Buffer {
  const head = Buffer.alloc(12 + makers.length * 4)
  head.write('ttcf', 'latin1')
  head.writeUInt32BE(makers.length, 8)
  // Each maker is called with the length of all that stands before it. With three makers the head
  // has 24 bytes, so the first face is built for base 24.
  return makers.reduce((whole, maker, index) => {
    whole.writeUInt32BE(whole.length, 12 + index * 4)
    return Buffer.concat([whole, maker(whole.length)])
  }, head)
}

const facesIn = (font: Buffer) => facesOf(async (offset, length) => font.subarray(offset, offset + length))

test('a face is named by its best records', async () => {
  // The records stand in a deliberately poor order. 1028 takes the second-best place of the family
  // name before 2052 arrives, yet 2052 must still be read, because it fills a better place among
  // the Chinese names.
  const names = [
    { platform: 1, language: 0, id: 1, text: 'Mac Néme' },
    windows(1, '細明體', 1028),
    windows(1, ' Fine\0 '),
    windows(1, '细明体', 2052),
    windows(6, 'Fine-Regular'),
  ]
  // The stored weight 0 comes out as 400, and the spaces and the null character around "Fine" are
  // dropped.
  expect(await facesIn(fontOf(names, 0))).toEqual([
    { family: 'Fine', zh: '细明体', postscript: 'Fine-Regular', weight: 400, italic: true, index: 0 },
  ])
  expect(await facesIn(fontOf(names.slice(0, 1), 700))).toMatchObject([
    { family: 'Mac Néme', zh: null, postscript: null, weight: 700 },
  ])
  expect(await facesIn(fontOf([windows(6, 'NoFamily')]))).toEqual([])
})

test('a real font is read, cut out of a collection and measured', async () => {
  expect(await facesIn(anton)).toMatchObject([{ family: 'Anton', postscript: 'Anton-Regular', weight: 400 }])
  const covers = coverageOf(anton)
  expect(['A', 'é', '中', '\u{1F600}'].map(letter => covers(letter.codePointAt(0)!))).toEqual([
    true,
    true,
    false,
    false,
  ])
  expect(glyphsAt(anton, 0)).toBeGreaterThan(200)

  // Works on a copy, since the other tests share anton, and shifts each table offset by the base.
  const moved = (base: number) => {
    const copy = Buffer.from(anton)
    for (let table = 0; table < copy.readUInt16BE(4); table++) {
      const at = 12 + table * 16 + 8
      copy.writeUInt32BE(copy.readUInt32BE(at) + base, at)
    }
    return copy
  }
  // The broken member has no known signature and gives no face, but Anton keeps index 2, its place
  // in the file, rather than 1.
  const collection = collectionOf(
    base => fontOf([windows(1, 'One')], 400, base),
    () => Buffer.from('broken'),
    moved,
  )
  expect((await facesIn(collection)).map(face => [face.family, face.index])).toEqual([
    ['One', 0],
    ['Anton', 2],
  ])
  const cut = faceBytes(collection, 2)!
  expect(await facesIn(cut)).toEqual(await facesIn(anton))
  expect(glyphsAt(cut, 0)).toBe(glyphsAt(anton, 0))
  expect(coverageOf(cut)(0x41)).toBe(true)
  expect([faceBytes(collection, 3), faceBytes(anton, 1), faceBytes(anton, 0)]).toEqual([null, null, anton])
})

test('a damaged font is never more than an absent one', async () => {
  // Steps of 64 bytes through the first 4096, where the table directory lies, then of 4096 to keep
  // the test quick.
  for (let end = 0; end < anton.length; end += end < 4096 ? 64 : 4096) {
    const torn = anton.subarray(0, end)
    // The header claims 4,294,967,295 faces, which facesOf cuts to 256, and its first offset, 0,
    // leads back to the header itself.
    const collection = Buffer.concat([Buffer.from('ttcf\0\x01\0\0\xff\xff\xff\xff\0\0\0\0', 'latin1'), torn])
    for (const font of [torn, collection]) {
      expect((await facesIn(font)).length).toBeLessThan(2)
      // The results don't matter here; these three calls only must not throw.
      coverageOf(font)(65)
      glyphsAt(font, 0)
      faceBytes(font, 0)
    }
  }
})

function workspace(fonts: Record<string, Buffer> = {}) {
  const root = mkdtempSync(join(dir, 'root-'))
  const systemDir = join(root, 'system', 'deep')
  const project = join(root, 'project')
  for (const folder of [systemDir, project]) mkdirSync(folder, { recursive: true })
  for (const [name, bytes] of Object.entries(fonts)) writeFileSync(join(systemDir, name), bytes)
  // The family list ages by this clock, so it stands still until a test moves it.
  const clock = { now: 0 }
  let picked: string[] = []
  const captionFonts = createCaptionFonts({
    families: createFontFamilies({ dirs: () => [join(root, 'system')], now: () => clock.now }),
    projectsRoot: () => root,
    folderOf: id => (id === 'p1' ? project : null),
    shell: { windows: { ofPage: () => null }, dialogs: { open: async () => picked } },
    system: 'linux',
  })
  // The fake dialog reads `picked` when it is opened, so the files have to be set before the
  // import starts.
  const pick = (...files: string[]) => {
    picked = files
    return captionFonts.importFonts('page')
  }
  return {
    ...captionFonts,
    root,
    systemDir,
    clock,
    pick,
    imported: () => readdirSync(join(root, 'Fonts')).sort(),
  }
}

test('the page is offered imported and installed families and keeps a choice', async () => {
  const { handlers, pick, imported, root, systemDir, clock } = workspace({
    'noto.ttf': fontOf([windows(1, 'Noto Sans CJK SC'), windows(6, 'Noto-SC')], 700),
    'hidden.ttf': fontOf([windows(1, '.Hidden')]),
    'nameless.ttf': fontOf([windows(1, 'Nameless')]),
  })
  const file = join(root, 'My: 字体.TTF')
  copyFileSync(antonFile, file)
  writeFileSync(join(root, 'text.ttf'), 'text')
  const skipped = ['text.ttf']
  expect(await pick(join(root, 'text.ttf'), file)).toEqual({ family: 'Anton', skipped })
  await pick(file)
  expect(imported()).toEqual(['My_ 字体.ttf'])
  // The same path now holds other bytes: the import must add a second file, where the unchanged
  // one above added none.
  writeFileSync(file, fontOf([windows(1, 'Other')]))
  await pick(file)
  expect(imported()).toEqual(['My_ 字体 2.ttf', 'My_ 字体.ttf'])

  const noto = {
    family: 'Noto Sans CJK SC',
    zh: null,
    faces: [{ local: 'Noto-SC', weight: 700, italic: true }],
  }
  const url = `ry://font/${encodeURIComponent('My_ 字体.ttf')}`
  expect(await handlers.projectFonts('page', 'p1', 'zh')).toMatchObject({
    choice: null,
    missing: false,
    fallback: 'Noto Sans CJK SC',
    workspace: [{ family: 'Anton', faces: [{ url, weight: 400, italic: false }] }, { family: 'Other' }],
    system: [{ family: 'Nameless', faces: [] }, noto],
  })

  const choice = { family: 'Late', from: 'system' }
  expect(handlers.projectFontSet('page', 'p1', choice)).toBe(true)
  expect(handlers.projectFontSet('page', 'p2', choice)).toBe(false)
  expect(await handlers.projectFonts('page', 'p1', 'en')).toMatchObject({ choice, missing: true })
  writeFileSync(join(systemDir, 'late.otf'), fontOf([windows(1, 'late')]))
  // One millisecond is far below the default age of 60,000, so the new font can only appear if
  // systemFamilies is asked for a fresher list. Its family "late" also has to match "Late"
  // regardless of case.
  clock.now = 1
  expect(await handlers.projectFonts('page', 'p1', 'en')).toMatchObject({ choice, missing: false })
  handlers.projectFontSet('page', 'p1', null)
  expect(await handlers.projectFonts('page', 'p1', 'en')).toMatchObject({ choice: null })
})

test('an export gets the files of the chosen family, or of the default one', async () => {
  const { resolveFont, root, pick } = workspace({ 'sans.ttf': fontOf([windows(1, 'Liberation Sans')]) })
  const file = join(root, 'comma.ttf')
  writeFileSync(file, fontOf([windows(1, 'A, B'), windows(6, 'A-B')]))
  await pick(file)
  const target = join(root, 'export', 'fonts')
  const chosen = { family: 'a, b', from: 'workspace' as const }
  expect(await resolveFont(chosen, 'en', target)).toEqual({ name: 'A-B', dir: target, missing: false })
  expect(readFileSync(join(target, '0-comma.ttf'))).toEqual(readFileSync(file))
  const gone = { family: 'Gone', from: 'system' as const }
  expect(await resolveFont(gone, 'en', target)).toEqual({
    name: 'Liberation Sans',
    dir: target,
    missing: true,
  })
  // The second export went to the same folder, and the file of the first is no longer there.
  expect(readdirSync(target)).toEqual(['0-sans.ttf'])
})

test('the font host answers fonts of the workspace only', async () => {
  const { fontResponse, pick, root } = workspace()
  await pick(antonFile)
  writeFileSync(join(root, 'outside.ttf'), 'x')
  writeFileSync(join(root, 'Fonts', 'web.woff'), 'x')
  const answer = fontResponse({ path: '/Anton%2DRegular.ttf', range: null })
  expect(answer).toMatchObject({
    status: 200,
    headers: { 'content-type': 'font/ttf', 'cache-control': 'no-cache' },
  })
  // outside.ttf and web.woff do exist, so their 404 doesn't come from a missing file. `%E0%A4%A`
  // is a cut-off escape that cannot be decoded.
  for (const path of ['/../outside.ttf', '/%2e%2e%2Foutside.ttf', '/%E0%A4%A', '/web.woff', '/none.ttf', '/'])
    expect(fontResponse({ path, range: null }).status).toBe(404)
})

test('a choice is a named family', () => {
  expect(parseChoice({ family: ` ${'f'.repeat(300)}`, from: 'system' })?.family).toHaveLength(200)
  for (const bad of [null, { family: '  ', from: 'system' }, { family: 'A', from: 'web' }])
    expect(parseChoice(bad)).toBe(null)
})

test('tells what can be varied in a font, and which letters it has', async () => {
  // A header of 16 bytes and one axis of 20: the axes start at 16, there is 1, and each takes 20.
  const weight = Buffer.alloc(16 + 20)
  for (const [at, value] of [
    [4, 16],
    [8, 1],
    [10, 20],
  ] as const)
    weight.writeUInt16BE(value, at)
  weight.write('wght', 16, 'latin1')
  // Values are 16.16 fixed point, so 912.5 is stored as 59,801,600. The default, 400 at 24, is not
  // among what axesIn returns.
  for (const [at, value] of [
    [20, 100],
    [24, 400],
    [28, 912.5],
  ] as const)
    weight.writeInt32BE(value * 65536, at)
  const variable = join(dir, 'variable.ttf')
  writeFileSync(variable, fontOf([windows(1, 'Varied')], 400, 0, [['fvar', weight]]))
  expect((await fontAbilities(variable)).axes).toEqual({ wght: [100, 912.5] })

  const { axes, has } = await fontAbilities(antonFile)
  expect([axes, has(0x41), has(0x57ce)]).toEqual([{}, true, false])
  // No such file exists: opening it fails, and an unreadable font counts as having every letter.
  const packed = await fontAbilities(join(dir, 'gone.woff2'))
  expect([packed.axes, packed.has(0x57ce)]).toEqual([{}, true])
})
