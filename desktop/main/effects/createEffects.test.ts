/*
 * Runs the effect library on real folders and changes them between calls as a person, an agent or
 * a file manager would. `testLibrary` supplies the ground: `put` lays down an effect, `start`
 * gives a library over the folders, and `change` reports a changed path. What the library
 * announces collects in `pushed`, so its length counts announcements, and background builds are
 * awaited by polling it or the build state. A second `start` on the same folders acts as a
 * restart, which knows just what lies on disk.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { readMeta } from './library/effectFiles'
import { sourceHash } from './library/sourceHash'
import { testLibrary } from './testLibrary'

const dataOf = (effects: { dir: string }[]) => effects.map(({ dir }) => basename(dir))

test('a copy made in the file manager gets its own identity, whatever it is called', () => {
  const { start, put, library } = testLibrary()
  const sale = put('Sale', { meta: { keywords: ['title'], unsaved: true } })
  mkdirSync(join(sale.dir, 'live'))
  writeFileSync(join(sale.dir, 'live', 'index.html'), 'window.remotion_staticBase="/old/public";')
  const { scan, find } = start()
  // The library sees the id in 'Sale' before the copy exists. 'A sale' then comes first in the
  // scan, so the order of names cannot be what tells the original from the copy.
  scan()
  cpSync(sale.dir, join(library, 'A sale'), { recursive: true })
  const [copy, original] = scan()
  expect([copy?.name, original?.name, original?.id]).toEqual(['A sale', 'Sale', sale.id])
  // The whole record is compared: keywords travel with the copy, here 'title' as '标题', but
  // `unsaved` must not.
  expect(readMeta(copy!.dir)).toEqual({
    lumaquill: 1,
    id: copy!.id,
    origin: { kind: 'copy', from: sale.id, name: 'Sale' },
    keywords: ['标题'],
  })
  expect(readFileSync(join(copy!.dir, 'live', 'index.html'), 'utf8')).toContain(`"/${copy!.id}/public"`)

  // The id goes with the folder.
  renameSync(sale.dir, join(library, 'Offer'))
  // No scan is called after the move, so `find` has to notice the new folder by itself.
  expect(find(sale.id)?.name).toBe('Offer')
})

test('folders as people leave them', async () => {
  const { start, put, library, root } = testLibrary()
  const { scan, listEffects, readGallery } = start()
  const broken = put('Broken')
  const before = scan()[0]!.id
  // The text breaks off in its third line, hence `line: 3` below. The id read before the damage
  // stays, although the file no longer yields it.
  writeFileSync(join(broken.dir, 'effect.json'), '{\n"lumaquill": 1,\n oops')
  const bare = join(library, 'Group', 'Bare')
  // A directory named effect.json must not pass for a record, and template.json alone makes no
  // effect: 'Bare' turns up once content.json lies beside it.
  mkdirSync(join(bare, 'deeper', 'effect.json'), { recursive: true })
  writeFileSync(join(bare, 'template.json'), '{"effects": [{"class": "a", "name": "A"}, 5]}')
  expect(dataOf(scan())).toEqual(['Broken'])
  writeFileSync(join(bare, 'content.json'), '{"cues": [{"class": "a", "lines": ["two words"]}, null]}')

  const [first, second] = await listEffects()
  expect(first).toMatchObject({ id: before, name: 'Broken', changed: false, unfinished: false })
  expect(first?.problems).toMatchObject([{ file: 'effect.json', line: 3 }])
  // The malformed entries, 5 and null, are counted too, hence 2 effects and 2 cues. The one proper
  // cue has one line of two words, which gives the two texts in `holds`.
  expect(second).toMatchObject({
    name: 'Bare',
    group: 'Group',
    cls: 'a',
    typeName: 'A',
    effects: 2,
    cues: 2,
    changed: false,
    holds: ['1 行字', '每行约 2 词'],
    source: false,
    build: { state: 'none', errors: [] },
    version: '-',
  })
  // The base is the hash of the files as they were found, so an adopted folder starts out
  // unchanged.
  expect(readMeta(bare)).toMatchObject({ origin: { kind: 'new' }, base: sourceHash(bare) })

  // What was readable once is shown for as long as the application runs.
  writeFileSync(join(bare, 'content.json'), '{')
  expect((await listEffects())[1]).toMatchObject({
    cues: 2,
    problems: [{ file: 'content.json' }],
    changed: true,
  })
  expect(readGallery(second!.id)?.content).toContain('two words')
  // A new library has never seen the readable text, so it has nothing to fall back on.
  expect(start().readGallery(second!.id)).toMatchObject({ content: '', problems: [{ file: 'content.json' }] })
  rmSync(root, { recursive: true })
  expect(scan()).toEqual([])
  // Without `force`, removing a missing path throws. This line therefore also shows that the scan
  // before it made the folder again.
  rmSync(root, { recursive: true })
  writeFileSync(root, 'no place for a library')
  expect(scan()).toEqual([])
})

test('an older listing never ends after a newer one', async () => {
  const { start, put } = testLibrary()
  const [, ...deleted] = ['A', 'B', 'C', 'D', 'E'].map(name => put(name))
  const { listEffects } = start()
  // As in a large library: other work gets its turn before each effect.
  let nowMs = 0
  // Each reading of the clock moves it by 100, more than the 30 that `listNow` gives its breather.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (nowMs += 100))
  const counts: number[] = []
  const list = async () => counts.push((await listEffects()).length)
  const older = list()
  // Lets the older listing scan all five folders and pause before four of them are deleted.
  await new Promise(setImmediate)
  for (const { dir } of deleted) rmSync(dir, { recursive: true })
  await Promise.all([older, list()])
  clock.mockRestore()
  // The older listing still reports the 5 that it scanned, and the newer one waits its turn, so
  // the last answer is the true one. Running side by side, they could end as 1, 5.
  expect(counts).toEqual([5, 1])
})

test('a changed effect is built once, a failing one not again until something changes', async () => {
  const { start, put, change, pushed, library } = testLibrary()
  const effects = start()
  const { dir, id } = put('Title')
  const cue = { id: 'effect_1', class: 'effect', start: 0, end: 2, words: 'new' }
  const builtAt = () => readFileSync(join(dir, 'live', 'index.html'), 'utf8')

  expect(effects.saveGalleryCue(id, { ...cue, class: 'other' })).toBe(false)
  // Two saves in quick succession lead to one announcement, and the content holds the later cue,
  // with its end at 2.
  expect(effects.saveGalleryCue(id, { ...cue, end: 1 })).toBe(true)
  expect(effects.saveGalleryCue(id, cue)).toBe(true)
  await vi.waitFor(() => expect(pushed).toEqual([[id]]))
  expect(effects.readGallery(id)).toMatchObject({ build: { state: 'ok' }, problems: [] })
  expect(JSON.parse(effects.readGallery(id)!.content).cues).toEqual([cue])
  const page = builtAt()
  expect(await effects.ensureBuilt(dir)).toEqual({ ok: true, errors: [] })
  expect(builtAt()).toBe(page)

  // An agent's half sentence: told with its place, and tried again only when the file changes.
  const source = join(dir, 'src', 'Effect.tsx')
  const good = readFileSync(source, 'utf8')
  writeFileSync(source, 'export const Effect = (')
  // Three paths are reported, but what follows is one announcement for the change and one for the
  // build: the player's own output and `.tmp` add none.
  for (const path of ['Effects/Title/src/Effect.tsx', 'Effects/Title/live/live.js', 'Effects/.tmp/x'])
    change(path)
  await vi.waitFor(() => expect(effects.readGallery(id)?.build.state).toBe('failed'))
  expect(effects.readGallery(id)?.build.errors[0]).toMatch(/^src\/Effect\.tsx:1:/)
  await vi.waitFor(() => expect(pushed).toHaveLength(3)) // the build, and the change itself
  // The failure is remembered for these files, so `ensureBuilt` answers from it and announces
  // nothing. `buildEffect` below builds regardless, which makes the fourth announcement.
  expect((await effects.ensureBuilt(dir)).ok).toBe(false)
  expect(pushed).toHaveLength(3)
  expect((await effects.buildEffect(id)).ok).toBe(false)
  expect(pushed).toHaveLength(4)
  writeFileSync(source, good)
  // A time 5 ms ahead sets the mended file apart even if it was written almost together with the
  // broken one.
  utimesSync(source, new Date(), new Date(Date.now() + 5))

  // Renamed while it is built: no ghost of the old folder.
  const building = effects.ensureBuilt(dir)
  // Gives the build a moment to get under way, so that the rename falls into it.
  await wait(1)
  expect(effects.renameEffect(id, 'Headline')).toEqual({ id, name: 'Headline' })
  expect((await building).ok).toBe(false)
  expect(existsSync(dir)).toBe(false)
  expect((await effects.ensureBuilt(join(library, 'Headline'))).ok).toBe(true)
  expect(effects.effectAtDir(join(library, 'Headline'))?.id).toBe(id)

  // A file that comes back from a backup is older than the build.
  const headline = join(library, 'Headline')
  const version = effects.effectAtDir(headline)?.version
  writeFileSync(join(headline, 'src', 'Effect.tsx'), `${good}\nconsole.log('as it was')`)
  // A billion seconds after 1970 is in 2001, long before the player was built. Asking merely
  // whether a source is newer than the build would miss this change.
  utimesSync(join(headline, 'src', 'Effect.tsx'), 0, 1_000_000_000)
  expect((await effects.ensureBuilt(headline)).ok).toBe(true)
  expect(effects.effectAtDir(headline)?.version).not.toBe(version)
  // One from a computer whose clock is ahead is not newer for ever.
  const tomorrow = Date.now() / 1000 + 86_400
  utimesSync(join(headline, 'template.json'), tomorrow, tomorrow)
  expect((await effects.ensureBuilt(headline)).ok).toBe(true)
  const built = effects.effectAtDir(headline)?.version
  // A restarted library has to find the same build current from what is on disk, although
  // template.json is dated a day ahead.
  const next = start()
  expect((await next.ensureBuilt(headline)).ok).toBe(true)
  expect(next.effectAtDir(headline)?.version).toBe(built)
  rmSync(join(library, 'Headline', 'live'), { recursive: true })
  expect((await effects.listEffects())[0]?.version).toBe('-')
  // No change is reported here. The listing itself reminds `builds` of an effect that needs one,
  // and polling sees the new player arrive.
  await vi.waitFor(async () => expect((await effects.listEffects())[0]?.version).not.toBe('-'))
  expect(await effects.buildEffect(join(library, 'nowhere'))).toEqual({
    ok: false,
    errors: ['no such effect'],
  })
})

test('a font that the library brings is no change by the member', async () => {
  const { start, put } = testLibrary()
  const effects = start()
  const { dir, id } = put('Title')
  rmSync(join(dir, 'effect.json'))
  const template = (name: string) =>
    writeFileSync(
      join(dir, 'template.json'),
      JSON.stringify({ name, tokens: { a: { file: 'fonts/Anton-Regular.ttf' } } }),
    )
  template('adopted')
  const isChanged = async () => (await effects.listEffects())[0]?.changed
  // The listing comes first in the array and adopts the folder, which by then has no record. The
  // old id is gone with it, hence null.
  expect([await isChanged(), effects.effectDir(id)]).toEqual([false, null])
  await effects.ensureBuilt(dir)
  expect([existsSync(join(dir, 'public/fonts/Anton-Regular.ttf')), await isChanged()]).toEqual([true, false])

  rmSync(join(dir, 'public'), { recursive: true })
  template('edited')
  await effects.ensureBuilt(dir)
  // The font is brought in again here, but that must not cover up the edit to the template made
  // before it.
  expect(await isChanged()).toBe(true)
})

test('pages get the player, its fonts and its pictures, and nothing else', async () => {
  const { start, put, library } = testLibrary()
  const { galleryResponse, serveStaged, buildEffect } = start()
  const { dir, id } = put('Title')
  await buildEffect(id)
  mkdirSync(join(dir, 'public'))
  writeFileSync(join(dir, 'public', 'a b.png'), 'png')
  writeFileSync(join(dir, 'public', 'index.html'), 'plain')
  writeFileSync(join(dir, 'public', 'notes.txt'), 'text')
  writeFileSync(join(library, 'key.json'), 'secret')
  // Links resolve from `public`: the first two lead to the library's folder, outside the effect,
  // and are refused below. The third stays inside the effect and is served.
  symlinkSync('../../key.json', join(dir, 'public', 'font.json'))
  symlinkSync('../..', join(dir, 'public', 'more'))
  symlinkSync('../template.json', join(dir, 'public', 'own.json'))
  const get = async (path: string) => galleryResponse({ path, range: null })

  const page = await get(`/${id}/live/index.html`)
  expect(page.headers).toEqual({ 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-cache' })
  expect(page.body).toMatch(/lumaquill-time[\s\S]*<\/script>$/)
  // 'plain' has five bytes, so a page under `public` goes out as it is, without the scripts added
  // to the player's page.
  expect((await get(`/${id}/public/index.html`)).headers['content-length']).toBe('5')
  expect((await get(`/${id}/public/a%20b.png`)).headers['content-type']).toBe('image/png')
  expect((await get(`/${id}/public/own.json`)).status).toBe(200)
  // Steps upwards, plain or percent-encoded, an invalid escape, a type that is not served,
  // sources, a folder, a missing file and links that lead out: each must give a plain 404.
  const refused = [
    ...['live/../effect.json', 'live/%2e%2e%2feffect.json', 'live/%2e%2e/effect.json', 'live/%zz.js'],
    ...['public/notes.txt', 'src/index.html', 'live', 'public/none.png'],
    ...['public/font.json', 'public/more/key.json'],
  ]
  for (const path of refused) expect([path, (await get(`/${id}/${path}`)).status]).toEqual([path, 404])

  const end = serveStaged('staged-1', join(library, 'Title'))
  expect((await get('/staged-1/live/live.js')).status).toBe(200)
  end()
  expect((await get('/staged-1/live/live.js')).status).toBe(404)
})

test('an effect finds its fonts and pictures again after its effect.json was broken and mended', async () => {
  const { start, put } = testLibrary()
  const { dir, id } = put('Title')
  const record = readFileSync(join(dir, 'effect.json'))
  writeFileSync(join(dir, 'effect.json'), '{,')
  const { listEffects, buildEffect, galleryResponse } = start()
  // Nothing readable was seen since the start, so the effect runs under another id and its page is
  // built with that one. Once the record is mended, the page must name the real id again.
  const standIn = (await listEffects())[0]!.id
  expect(await buildEffect(standIn)).toEqual({ ok: true, errors: [] })
  writeFileSync(join(dir, 'effect.json'), record)
  expect((await listEffects())[0]!.id).toBe(id)
  const page = await galleryResponse({ path: `/${id}/live/index.html`, range: null })
  expect(page.body).toContain(`"/${id}/public"`)
  expect(page.body).not.toContain(standIn)
})

test('copies, new names, removals and groups', async () => {
  const { start, put, library, trashDir, pushed, opened } = testLibrary()
  const effects = start()
  const sale = put('Sale', {
    group: 'Shop',
    meta: { formerly: ['0123456789#a'], kind: 'flower', unsaved: true },
  })
  mkdirSync(join(sale.dir, 'output'))
  writeFileSync(join(sale.dir, '.DS_Store'), '')
  await effects.buildEffect(sale.id)

  const copy = (await effects.copyEffect(sale.id, ' Sale '))!
  expect(copy.name).toBe('Sale 2')
  const copyDir = effects.effectDir(copy.id)!
  expect([existsSync(join(copyDir, 'output')), existsSync(join(copyDir, '.DS_Store'))]).toEqual([
    false,
    false,
  ])
  // `kind` is carried over, while `formerly` and `unsaved` stay behind. The base is taken from the
  // copy's own files.
  expect(readMeta(copyDir)).toEqual({
    lumaquill: 1,
    id: copy.id,
    kind: 'flower',
    base: sourceHash(copyDir),
    origin: { kind: 'copy', from: sale.id, name: 'Sale' },
  })
  expect(effects.readGallery(copy.id)?.build.state).toBe('ok') // the copied player counts as new
  expect(pushed.at(-1)).toEqual([copy.id])

  // 'Sale' belongs to the original and 'Sale 2' is what the copy is still called, so the next
  // number is 3.
  expect(effects.renameEffect(copy.id, 'Sale')).toEqual({ id: copy.id, name: 'Sale 3' })
  expect(effects.renameEffect(copy.id, ' ')).toBeNull()
  expect(effects.renameGroup('Shop', 'Market/1')).toEqual({ name: 'Market-1' })
  expect(effects.renameGroup('../Effects', 'x')).toBeNull()
  expect(await effects.revealGroup('Market-1')).toBe(true)
  expect(opened).toEqual([join(library, 'Market-1')])

  // Several at once, as when the window closes. The last one takes its empty group along.
  writeFileSync(join(library, 'Market-1', '.DS_Store'), '')
  // The removals overlap, yet each answers for itself, and the id that nobody has gives false. The
  // leftover .DS_Store does not keep the group's folder alive.
  expect(await Promise.all([sale.id, copy.id, 'ffffffffff'].map(effects.removeGallery))).toEqual([
    true,
    true,
    false,
  ])
  expect([existsSync(join(library, 'Market-1')), existsSync(join(trashDir, '1 Sale'))]).toEqual([false, true])

  put('One', { group: 'Others' })
  effects.scan()
  expect([await effects.removeGroup('Others'), await effects.removeGroup('Others')]).toEqual([true, false])
  expect(effects.scan()).toEqual([])
})

test('made effects wait in their project until they are saved', async () => {
  const { start, put, projectFolders } = testLibrary()
  const effects = start()
  const made = (project: string) => ({ origin: { kind: 'made' as const, project }, meta: { unsaved: true } })
  const [kept, lost, own] = [
    put('Kept', made('p_1')),
    put('Lost', made('p_gone')),
    put('Own', made('howto_pic')),
  ]
  projectFolders.set('p_1', '/somewhere')
  const unsaved = async () => (await effects.listEffects()).map(view => view.unsaved)
  // All three records say unsaved, but only p_1 has a project folder, so the view shows just that
  // one as waiting.
  expect(await unsaved()).toEqual([true, false, false])
  expect(effects.unsavedOf('p_1').map(effect => effect.id)).toEqual([kept.id])
  expect([effects.isHowtoEffect(own.id), effects.isHowtoEffect(kept.id)]).toEqual([true, false])
  // The record decides here, so 'Lost' can be saved although its project is gone; 7 is no id and
  // drops out. A second call finds nothing left to save.
  expect(effects.saveToMine([kept.id, lost.id, 7])).toEqual([kept.id, lost.id])
  expect([effects.saveToMine([kept.id]), await unsaved()]).toEqual([[], [false, false, false]])

  expect(effects.setEffectSection(kept.id, 'other')).toBe(false)
  expect(effects.setEffectSection(kept.id, 'subtitle')).toBe(true)
  expect((await effects.listEffects('en'))[0]).toMatchObject({
    section: 'subtitle',
    origin: { kind: 'made', project: 'p_1' },
  })
  // The array of views is truthy, so the expression yields the language: 'fr' is not known and
  // leaves 'en' in place.
  expect((await effects.listEffects('fr')) && effects.pageLanguage()).toBe('en')
})

test('an effect whose files begin with a byte order mark is changed like any other', async () => {
  const { start, put } = testLibrary()
  const { id, dir } = put('Marked', { origin: { kind: 'made', project: 'p_1' }, meta: { unsaved: true } })
  // `JSON.parse` rejects a leading U+FEFF, so it has to be taken off at each read. The steps below
  // read all three files and rewrite the record and the content.
  for (const name of ['effect.json', 'template.json', 'content.json']) {
    const file = join(dir, name)
    writeFileSync(file, `\uFEFF${readFileSync(file, 'utf8')}`)
  }
  const effects = start()
  expect(await effects.listEffects()).toMatchObject([{ id, problems: [] }])
  expect(await effects.ensureBuilt(dir)).toEqual({ ok: true, errors: [] })
  expect(effects.saveToMine([id])).toEqual([id])
  expect(effects.setEffectSection(id, 'subtitle')).toBe(true)
  const cue = { id: 'effect_1', class: 'effect', start: 0, end: 2, words: 'new' }
  expect(effects.saveGalleryCue(id, cue)).toBe(true)
  expect(JSON.parse(effects.readGallery(id)!.content).cues).toEqual([cue])
})
