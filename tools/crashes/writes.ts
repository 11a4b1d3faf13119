// The kinds of writes that the crash test cuts short. To add one, describe it here: what it does in the application,
// and what the member has once it is done. The moments within it are found by themselves.

import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join, parse, relative } from 'node:path'
import type { Bridge } from '../../desktop/bridge/contract'
import { prettyJson } from '../../desktop/main/base/jsonFiles'
import { splitId } from '../../desktop/main/effects/library/effectFiles'
import { sourceFiles, sourceHash } from '../../desktop/main/effects/library/sourceHash'
import { PACK, stagePack } from '../../desktop/main/effects/packs/packs'
import { metaHeader } from '../../desktop/main/effects/packs/uploadPack'
import { changed, wishedChanges } from '../../devserver/agent/talking/wishes'
import { clientOf } from '../../devserver/testServer'
import type { Cue } from '../../shared/effectFormat'
import type { JsonRecord } from '../../shared/narrow'
import type { Hub } from '../../shared/server/projects'
import type { DrivenApp } from '../drive'
import { type DrivenPage, until } from '../drivenPage'
import { type Belongings, holding, whatIsIn } from './belongings'

/**
 * Exists in the page. What a function handed to `evaluate` needs from here goes in as an argument
 * after it.
 */
declare const lumaquill: Bridge

/** Right before a change of a file, or amid it. */
export type ExactMoment = { moment: string; isHalf: boolean }

export type Round = {
  app: DrivenApp
  home: string
  /** The server's address. */
  server: string
  /** What the member has now. */
  had: Belongings
  /** A short film outside of the projects. */
  film: string
  /** Another number each time, for names and texts that are new. */
  turn: number
}
/**
 * `after` is fixed before `act` runs, so it is worked out from `had` and the input, not read back
 * from the result.
 */
export type Write = {
  /** Fails when the core ends under it. */
  act: () => Promise<unknown>
  /** What the member has afterwards. Until then it is exactly what it was: nothing between the two is right. */
  after: Belongings
}
/**
 * What `prepare` makes is there before `had` is read, so it belongs to the state before the write.
 * It runs in each round and has to cope with its own earlier results.
 */
export type Kind = {
  /** Gives the member what the write is about, where it is missing. */
  prepare?: (round: Pick<Round, 'app' | 'film'>) => Promise<void>
  /**
   * Runs after `had` is read and before the order is given, so its own changes are not among the
   * moments. What it makes has to lie out of the comparison's sight or be accounted for in
   * `after`.
   */
  begin: (round: Round) => Write | Promise<Write>
  /** The moments that `npm test` tries, by how their names begin: `tools/crash.ts --moments` tells them. */
  weakAt: ExactMoment[]
}

/**
 * The hook compares the name as a plain beginning and ends the core at the first change that fits.
 * A `*` in it is no wildcard: the hook itself writes one in place of an id, and `#` in place of
 * other digits.
 */
const before = (moment: string): ExactMoment => ({ moment, isHalf: false })
const amid = (moment: string): ExactMoment => ({ moment, isHalf: true })

/** Each finds two projects at least, and one effect. */
export const kinds: Record<string, Kind> = {
  'a video comes in': {
    // The project is named after its file, so the film is first copied to a new name beside it, in
    // a hidden folder that is not compared. Turn 4 gives `Beach 4.mp4`, the project
    // `Plumcast/Beach 4` and the video `source/Beach 4.mp4`.
    begin({ app, had, film, turn }) {
      const name = `Beach ${turn}`
      const file = join(film, '..', `${name}.mp4`)
      cpSync(film, file)
      const video = `source/${name}.mp4`
      // `project.json` is compared as one line of JSON without its id, so the order of the keys
      // counts here.
      return {
        act: () => app.page.evaluate(file => lumaquill.importVideos('get', [file]), file),
        after: {
          ...had,
          [`Plumcast/${name}/project.json`]: JSON.stringify({ lumaquill: 1, hub: 'get', video, group: '' }),
          [`Plumcast/${name}/${video}`]: whatIsIn(film),
        },
      }
    },
    weakAt: [before('rename Plumcast/.*.part to Plumcast/Beach')],
  },
  'a project folder comes in from elsewhere': {
    begin({ app, had, film, turn }) {
      const name = `Old ${turn}`
      const folder = join(film, '..', name)
      // The comparison leaves ids out, so `meta` alone is what the project's record must hold,
      // though the folder's own record has an `id` of null.
      const meta = { lumaquill: 1, hub: 'get', video: 'source/a.mp4', group: '' }
      // Goes first because it also makes the folder, which the record below is written into.
      cpSync(film, join(folder, 'source/a.mp4'))
      writeFileSync(join(folder, 'project.json'), JSON.stringify({ ...meta, id: null }))
      return {
        act: () => app.page.evaluate(folder => lumaquill.importVideos('get', [folder]), folder),
        after: {
          ...had,
          [`Plumcast/${name}/project.json`]: JSON.stringify(meta),
          [`Plumcast/${name}/source/a.mp4`]: whatIsIn(film),
        },
      }
    },
    weakAt: [amid('copy to Plumcast/')],
  },
  'a project is deleted': {
    begin({ app, had }) {
      // Takes the last project, while the renaming and the kinds made by `fileIn` work on the
      // first.
      const name = projectsIn(had).at(-1)!
      return {
        act: async () => app.page.evaluate(id => lumaquill.forget(id), await idOf(app.page, name)),
        after: moved(had, `Plumcast/${name}/`, null),
      }
    },
    weakAt: [before('rename Plumcast/')], // to the trash
  },
  'a project gets another name': {
    begin({ app, had, turn }) {
      // All that was known below the old folder is expected below the new one: on turn 7
      // `Plumcast/Sea/font.json` becomes `Plumcast/Trip 7/font.json`.
      const [name = ''] = projectsIn(had)
      const next = `Trip ${turn}`
      return {
        act: async () =>
          app.page.evaluate(
            (id, next) => lumaquill.renameProject(id, next),
            await idOf(app.page, name),
            next,
          ),
        after: moved(had, `Plumcast/${name}/`, `Plumcast/${next}/`),
      }
    },
    weakAt: [before('rename projects.json.part to projects.json')],
  },
  'a note is saved': fileIn(amid('cut Plumcast/'), ({ app, had, turn }, name) => {
    // Turn 2 writes 5000 lines of `Day 2`, 30,000 bytes, and turn 3 one line of 6 bytes, so a note
    // can shrink as well as grow.
    const text = `Day ${turn}\n`.repeat(turn % 2 ? 1 : 5000)
    const dir = `Plumcast/${name}/`
    // The search counts on the note that each project was given before the round; without one
    // there is no path to slice.
    return {
      // It keeps its name when its project gets another.
      file: Object.keys(had)
        .find(path => path.startsWith(dir) && path.endsWith('.md'))!
        .slice(dir.length),
      holds: text,
      act: id => app.page.evaluate((id, text) => lumaquill.saveProjectDoc(id, text), id, text),
    }
  }),
  'a file is added to a project': fileIn(before('rename Plumcast/'), ({ app, film, turn }) => {
    const file = join(film, '..', `Rushes ${turn}.mp4`)
    cpSync(film, file)
    return {
      file: `Rushes ${turn}.mp4`,
      holds: readFileSync(film),
      // What is handed over is the path of the file, not a `File`: the cast only satisfies the
      // type.
      act: id =>
        app.page.evaluate(
          (id, file) => lumaquill.addProjectFiles(id, '', [file as unknown as File]),
          id,
          file,
        ),
    }
  }),
  'a caption font is chosen': fileIn(before('write Plumcast/'), ({ app, turn }) => {
    // The file is compared by size and hash, so the expected text goes through the application's
    // own `prettyJson`, and the order of these keys counts.
    const choice = { family: `Font ${turn}`, from: 'system' as const }
    return {
      file: 'font.json',
      holds: prettyJson(choice),
      act: id => app.page.evaluate((id, choice) => lumaquill.projectFontSet(id, choice), id, choice),
    }
  }),
  'a text of an effect is saved': {
    async begin({ app, had, turn }) {
      const { id, path, content } = await effectRecord(app.page, 'content.json')
      const [cue, ...cues] = content.cues as Cue[]
      // Only the first cue changes. Setting `cues` after spreading `content` keeps that key at its
      // old place in the record, which the hash depends on.
      const next = { ...cue!, text: `Text ${turn}` }
      return {
        act: () => app.page.evaluate((id, cue) => lumaquill.gallerySave(id, cue), id, next),
        after: { ...had, [path]: holding(prettyJson({ ...content, cues: [next, ...cues] })) },
      }
    },
    weakAt: [before('rename Effects/')],
  },
  'the projects folder moves': movedTo('Work', 'rename Plumcast to'),
  'the projects folder moves to another disk': movedTo('Other disk', 'write prefs.json.part'),
  'an effect comes from the collection': {
    // Makes a pack from the effect that the member has, under a new id and name, and publishes it
    // on the server. All that is awaited here, so the write itself is the download alone.
    async begin({ app, server, home, had, turn }) {
      const name = `Shared ${turn}`
      const { folder } = await effectRecord(app.page, 'effect.json')
      const { library, id } = await newPlace(app.page, turn)
      const stageDir = join(home, '.crashes', name)
      // `folder` is relative to the projects root, which is one level above the library.
      const hash = stagePack(join(library, '..', folder), stageDir, { id, path: name })
      const archive = execFileSync('tar', ['-czf', '-', '-C', stageDir, '.'])
      const admin = clientOf({ address: server })
      await admin.signIn('ada')
      admin.headers = { 'x-effect-meta': metaHeader({ path: name, hash, summary: '', i18n: {} }) }
      await admin.send('PUT', `/api/effects/${id}/pack`, archive, 'application/gzip')
      await admin.post(`/api/effects/${id}/publish`)

      // Goes only after the archive has been made with it, and before `base` and the expected
      // files are taken from what is left.
      rmSync(join(stageDir, PACK))
      const base = sourceHash(stageDir)
      // `origin.hash` is that of the pack as staged, `base` that of the source files without the
      // pack's own file.
      const meta = { lumaquill: 1, id, origin: { kind: 'library', pack: id, hash }, base, i18n: {} }
      const files = sourceFiles(stageDir).map(path => [
        `Effects/${name}/${path}`,
        whatIsIn(join(stageDir, path)),
      ])
      // The record comes after the files, so its entry wins should both name the same path.
      return {
        act: () => app.page.evaluate(id => lumaquill.galleryDownload(id), id),
        after: {
          ...had,
          ...Object.fromEntries([...files, ...holdingRecords(`Effects/${name}`, { 'effect.json': meta })]),
        },
      }
    },
    weakAt: [before('rename Effects/.tmp/*/pack to')],
  },
  'an effect of several types comes apart': {
    // Puts one effect with two types straight into the library. `had` was read before and doesn't
    // know it; the member comes to `after` when the library takes it apart, now or at the next
    // start.
    async begin({ app, had, turn }) {
      const { library, id } = await newPlace(app.page, turn)
      const types = ['title', 'price'].map(name => ({ class: name, name }))
      const cues = types.map(type => ({ id: `${type.class}_1`, class: type.class, start: 0, end: 1 }))
      const meta = { lumaquill: 1, id, origin: { kind: 'new' } }
      writeRecords(join(library, `Pair ${turn}`), {
        'template.json': { effects: types },
        'content.json': { cues },
        'effect.json': meta,
      })
      // Each type gets a folder with itself and its own cue, matched by index. On turn 5 `Pair
      // 5/title` holds `title_1` and `Pair 5/price` holds `price_1`, and each names under
      // `formerly` the shared id with `#` and its class.
      const pieces = types.flatMap((type, index) =>
        holdingRecords(`Effects/Pair ${turn}/${type.name}`, {
          'template.json': { effects: [type] },
          'content.json': { cues: [cues[index]] },
          'effect.json': { ...meta, id: splitId(id, type.class), formerly: [`${id}#${type.class}`] },
        }),
      )
      return { act: () => noticed(library), after: { ...had, ...Object.fromEntries(pieces) } }
    },
    weakAt: [before('rename Effects/.tmp/*/new to')],
  },
  'an effect of an earlier version moves in': {
    // Lays out an effect in the earlier way, in the user data folder: the pack as delivered, the
    // member's own cues by id in `saved.json`, and the name in `installed.json`.
    async begin({ app, had, turn }) {
      const { library, id } = await newPlace(app.page, turn)
      const cue = { id: 'title_1', class: 'title', start: 0, end: 1 }
      // The member's own cue must win over the pack's: on turn 5 the pack's `title_1` has no text,
      // and the effect that moves in has `Text 5`.
      const own = { ...cue, text: `Text ${turn}` }
      const template = { effects: [{ class: 'title' }] }
      const folder = join(app.userDataDir, 'effects', id)
      writeRecords(folder, { 'saved.json': { cues: { title_1: own } } })
      writeRecords(join(folder, 'pack'), { 'template.json': template, 'content.json': { cues: [cue] } })
      writeRecords(folder, { 'installed.json': { id, path: `Old ${turn}`, hash: '' } })
      const meta = { lumaquill: 1, id, origin: { kind: 'library', pack: id, hash: '' } }
      // `base` is the hash of the pack as delivered, while `content.json` already has the member's
      // text.
      const effect = holdingRecords(`Effects/Old ${turn}`, {
        'template.json': template,
        'content.json': { cues: [own] },
        'effect.json': { ...meta, base: sourceHash(join(folder, 'pack')) },
      })
      return { act: () => noticed(library), after: { ...had, ...Object.fromEntries(effect) } }
    },
    weakAt: [before('rename Effects/.tmp/* to')],
  },
  'new elements of a picture take the place of known ones': {
    // Draws a white picture with a red and a blue block. As this runs each round, `-y` lets ffmpeg
    // write over the last one; the project comes in only where it is missing.
    async prepare({ app, film }) {
      const picture = join(film, '..', 'Poster.png')
      const blocks = 'drawbox=20:20:60:60:red:fill,drawbox=180:90:80:50:blue:fill'
      execFileSync('ffmpeg', [
        ...['-v', 'error', '-y', '-f', 'lavfi', '-i', `color=white:s=320x180,${blocks}`],
        ...['-frames:v', '1', picture],
      ])
      const id = await projectOf(app.page, 'get', picture)
      await app.page.evaluate(id => lumaquill.findElements(id, false, 'en'), id)
    },
    // The elements known from `prepare` are already in `had`, so a crash must leave them whole,
    // whether old or new.
    begin: ({ app, had }) => ({
      act: async () =>
        app.page.evaluate(id => lumaquill.findElements(id, true, 'en'), await idOf(app.page, 'Poster')),
      after: had, // the scripted AI finds the same again
    }),
    weakAt: [before('rename work/*/new-elements to'), before('rename work/*/new-elements.json to')],
  },
  'a Dabcast choice is made while the server does not answer': {
    async prepare({ app, film }) {
      await projectOf(app.page, 'add', film)
    },
    // The name is that of the film, `Sea.mp4`. The choices are no file in the project: the
    // comparison lists what the core keeps for it under the folder's path.
    begin({ app, had, turn }) {
      const name = 'Sea'
      const choices = { regular: `Style ${turn}`, lines: {} }
      return {
        // The hub stands before the name because a project `Sea` can lie in `Plumcast` too.
        act: async () =>
          app.page.evaluate(
            (id, choices) => lumaquill.keepUnsentChoices(id, choices),
            await idOf(app.page, `Dabcast/${name}`),
            choices,
          ),
        after: { ...had, [`Dabcast/${name}/choices`]: JSON.stringify(choices) },
      }
    },
    weakAt: [before('rename work/')],
  },
  'the agent changes an effect': {
    async begin({ app, had, turn }) {
      const { folder, path, content } = await effectRecord(app.page, 'template.json')
      // Odd turns ask for bigger and even ones for smaller, so repeated rounds don't all push the
      // same way.
      const text = turn % 2 ? 'make it bigger' : 'make it smaller'
      // Works out the expected record with the dev server's own functions, applying the wished
      // changes one after the other to the present one.
      const next = wishedChanges(text, content).reduce(changed, content)
      const chat = `/api/projects/${await idOf(app.page, projectsIn(had)[0]!)}/chat`
      return {
        // It refuses while it works, and for long where a crash took a tool with it: the member stops it then.
        act: () =>
          app.page.evaluate(
            async (chat, body) => {
              // Status 200 ends the loop, but the change itself is awaited afterwards, by
              // comparing the belongings. After any other answer, running messages are stopped and
              // the request is sent again 100 ms later.
              while ((await lumaquill.api('POST', chat, body)).status !== 200) {
                const { messages } = (await lumaquill.api('GET', chat)).json
                for (const { id, status } of messages as { id: number; status: string }[])
                  if (status === 'running') await lumaquill.api('POST', `${chat}/${id}/stop`)
                await new Promise(resolve => setTimeout(resolve, 100))
              }
            },
            chat,
            { text, focus: { folder } },
          ),
        after: { ...had, [path]: holding(prettyJson(next)) },
      }
    },
    weakAt: [before('rename Effects/')],
  },
}

/** A write that gives a project a file. */
function fileIn(
  weakAt: ExactMoment,
  write: (
    round: Round,
    project: string,
  ) => { file: string; holds: string | Buffer; act: (id: string) => Promise<unknown> },
): Kind {
  // Works on the first project. `write` runs ahead and may place files outside, and its `file` is
  // a path within the project: `font.json` for `Sea` is expected at `Plumcast/Sea/font.json`.
  return {
    begin(round) {
      const name = projectsIn(round.had)[0]!
      const { file, holds, act } = write(round, name)
      return {
        act: async () => act(await idOf(round.app.page, name)),
        after: { ...round.had, [`Plumcast/${name}/${file}`]: holding(holds) },
      }
    },
    weakAt: [weakAt],
  }
}

/**
 * `Other disk` in a path makes the hook refuse renames into or out of it with EXDEV, as between
 * two disks, so that move can't be done by renaming alone.
 */
function movedTo(place: string, weakAt: string): Kind {
  return {
    // The paths compared are relative to the projects root, so a whole move changes none of them.
    // A file left behind would show up as `elsewhere`.
    begin: ({ app, home, had, turn }) => ({
      async act() {
        // The answer has to be there before the move is asked for, as that is what opens the
        // dialog.
        await app.answerDialog([join(home, place, `Films ${turn}`)])
        await app.page.evaluate(() => lumaquill.moveProjectsRoot())
      },
      after: had,
    }),
    weakAt: [before(weakAt)],
  }
}

/** The names of the projects, in the order of their folders. */
const projectsIn = (had: Belongings) => [
  ...new Set(Object.keys(had).flatMap(path => /^Plumcast\/([^/]+)\//.exec(path)?.[1] ?? [])),
]

const idOf = (page: DrivenPage, name: string) =>
  page.evaluate(async name => {
    const local = Object.entries(await lumaquill.localProjects())
    // The slash keeps `Sea` from fitting `Dead Sea`. A name without a project fails here, rather
    // than passing an undefined id on.
    return local.find(([, { dir }]) => dir?.endsWith(`/${name}`))![0]
  }, name)

/** The project of this video or picture, which comes in where it is missing. */
async function projectOf(page: DrivenPage, hub: Hub, file: string) {
  const dir = `/${hub === 'add' ? 'Dabcast' : 'Plumcast'}/${parse(file).name}`
  const id = () =>
    page.evaluate(async dir => {
      // A project that is still pending doesn't count, so the wait below ends only when the import
      // is through.
      const local = Object.entries(await lumaquill.localProjects())
      return local.find(([, project]) => project.dir?.endsWith(dir) && !project.pending)?.[0]
    }, dir)
  const known = await id()
  if (known) return known
  const isPicture = file.endsWith('.png')
  await page.evaluate((...given) => lumaquill.importVideos(...given), hub, [file], isPicture)
  return (await until(id, `the project of ${file}`))!
}

/**
 * The id is the last ten digits of the clock plus the turn: 1234567890123 on turn 4 gives
 * `4567890127`. Ten is also the least that the hook takes for an id and writes as `*`, which the
 * names of the weak moments rely on.
 */
const newPlace = async (page: DrivenPage, turn: number) => ({
  library: join(await page.evaluate(() => lumaquill.projectsRoot()), 'Effects'),
  id: `${Date.now() + turn}`.slice(-10),
})

/**
 * Writes with the same `prettyJson` that `holdingRecords` hashes, so a record that is carried over
 * unchanged compares as equal.
 */
function writeRecords(folder: string, records: Record<string, object>) {
  mkdirSync(folder, { recursive: true })
  for (const [name, record] of Object.entries(records)) writeFileSync(join(folder, name), prettyJson(record))
}
/**
 * The expected counterpart of `writeRecords`: entries for the belongings, with nothing written to
 * the disk.
 */
const holdingRecords = (folder: string, records: Record<string, object>) =>
  Object.entries(records).map(([name, record]) => [`${folder}/${name}`, holding(prettyJson(record))] as const)

/** The library looks at all that is in it, as it does at each start. */
const noticed = async (library: string) => utimesSync(library, new Date(), new Date())

/** What is there once a folder has another path, or is gone. */
const moved = (had: Belongings, from: string, to: string | null): Belongings =>
  Object.fromEntries(
    Object.entries(had).flatMap(([path, holds]) => {
      // `from` has to end with a slash, or else `Plumcast/Sea` would also take `Plumcast/Sea 2`.
      // What the core keeps for a project is listed below its folder and so moves or goes with it.
      if (!path.startsWith(from)) return [[path, holds]]
      return to === null ? [] : [[to + path.slice(from.length), holds]]
    }),
  )

/** A record of the first effect. Paths are relative to the projects root. */
async function effectRecord(page: DrivenPage, name: string) {
  // Finds the folder through the page, then reads the record from the disk as it is before the
  // write.
  const { root, effect } = await page.evaluate(async () => ({
    root: await lumaquill.projectsRoot(),
    effect: (await lumaquill.galleryEffects('en'))[0]!,
  }))
  const file = join(effect.folder, name)
  const content = JSON.parse(readFileSync(file, 'utf8')) as JsonRecord
  return { id: effect.id, folder: relative(root, effect.folder), path: relative(root, file), content }
}
