// Finds the elements of a picture: the server's AI names them, the measuring kit cuts them out. Each part of it that
// is done is kept, so that a run which was stopped goes on from there and asks nothing twice.

import { existsSync } from 'node:fs'
import { readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { asString } from '../../../shared/narrow'
import { unfinished } from '../../../shared/node/wholeFile'
import { HOWTO } from '../../../shared/projectIds'
import type { AiPick } from '../../../shared/server/aiChoices'
import { pathTo } from '../../../shared/server/pathTo'
import type { NamesLanguage, ServerAnswer } from '../../bridge/account'
import type { PageId } from '../../bridge/contract'
import { orCancelled, throwIfCancelled } from '../base/cancelling'
import { pause } from '../base/pause'
import { report } from '../base/report'
import type { CallServer, UploadServer } from '../base/serverCall'
import type { FinderRuns, FindingContext } from '../finder/finderRuns'
import { BACKGROUND, type ElementCuts } from '../kit/pictures/elementFolder'
import { STILL_MAX_EDGE } from '../media/stills'
import { type CutDeps, withBackground } from './cutElements'
import type { ElementStores, KeptElements, LetterFit } from './keptElements'
import { type LetterFont, measureLetters } from './letterFonts'
import { elementsOf, piecesOf } from './serverElements'

export type FindDeps = CutDeps & {
  runs: Pick<FinderRuns, 'finding'>
  fonts: () => Promise<LetterFont[]>
  call: CallServer
  upload: UploadServer
}
/**
 * Each length is walked in ticks of 100 ms and so rounds up: 'looking' with 360 sends 0, 0.28,
 * 0.56 and 0.83 and takes about 400 ms.
 */
const HOWTO_FIND: [step: string, lengthMs: number][] = [
  ['scan', 200],
  ['upload', 100],
  ['looking', 360],
  ['cut', 200],
  ['complete', 160],
]
const TICK_MS = 100

type Asked = { names: NamesLanguage; ai?: AiPick }

export function createFindElements(deps: FindDeps & { store: ElementStores }) {
  const { store, projects, runs } = deps
  const find = createFind(deps)
  // The same steps on the other store: its list and folder fill up while the known ones stay
  // readable.
  const findAside = createFind({ ...deps, store: store.aside })

  async function findElements(
    id: string,
    anew: boolean,
    page: PageId,
    names: NamesLanguage,
    ai: AiPick | null,
  ): Promise<ServerAnswer> {
    if (!projects.videoPathOf(id)) return { status: 404, json: { code: 'no-video' } }
    // Answered without a turn, since this path only reads the store.
    if (id === HOWTO) return runs.finding(id, page, context => foundAlready(id, context))
    const asked = { names, ...(ai && { ai }) }
    // Whether elements are known is looked up inside the turn, so a run that was ahead in the line
    // has already written its list. Neither `replace` nor `find` may ask for a turn again: with
    // one slot they would wait for themselves.
    return runs.finding(id, page, context =>
      store.inTurn(
        id,
        () => (anew && store.read(id) ? replace(id, asked, context) : find(id, asked, context)),
        context.signal,
      ),
    )
  }

  /** The member works with the elements that are known until the new ones are all there. */
  async function replace(id: string, asked: Asked, context: FindingContext): Promise<ServerAnswer> {
    // What an earlier search left here would otherwise be picked up by `find` as known, and the
    // server would not be asked anew.
    store.aside.clear(id)
    let isWhole = false
    try {
      const answer = await findAside(id, asked, context)
      // A cancellation that comes after the last step still counts: `isWhole` is false at this
      // point, so the new list is dropped and the known one stays.
      throwIfCancelled(context.signal)
      isWhole = answer.status === 200
      return answer
    } finally {
      if (isWhole) store.takeAside(id)
      else store.aside.clear(id)
    }
  }

  /** The tutorial's elements are known. Its member sees how it goes, but need not wait for it. */
  async function foundAlready(id: string, { send, signal }: FindingContext): Promise<ServerAnswer> {
    for (const [step, lengthMs] of HOWTO_FIND) {
      for (let ms = 0; ms < lengthMs; ms += TICK_MS) {
        send(step, ms / lengthMs)
        await pause(TICK_MS, signal)
        throwIfCancelled(signal)
      }
    }
    // Spreading null gives an empty object, so the answer is 200 even where no list is kept.
    return { status: 200, json: { ...store.shown(id) } }
  }

  return findElements
}

/**
 * Each step first looks at what is kept: the list, `around.json`, `pieces`, the font files and the
 * cuts. A run therefore does only what is still open, and the order matters, as later steps read
 * the folder that earlier ones filled.
 */
function createFind({ kit, store, projects, fonts, call, upload }: FindDeps) {
  async function find(id: string, asked: Asked, context: FindingContext): Promise<ServerAnswer> {
    const { signal, send, begin, log } = context
    const dir = store.dirOf(id)
    let kept = store.read(id)
    // A list without its picture is handed on as known: the picture is then read again, but its
    // elements are not named again.
    if (!kept || !existsSync(join(dir, 'picture.png'))) {
      const read = await readAnew(id, kept, asked, context)
      if ('status' in read) return read
      kept = read
    }
    const { elements } = kept
    if (elements.length === 0) {
      // A background with nothing before it is the picture itself.
      store.write(id, kept)
      return { status: 200, json: { ...store.saved(id) } }
    }
    send('cut', 0.1)

    if (!existsSync(join(dir, 'around.json'))) {
      begin('subjects')
      const { masks } = await kit('readAround', { dir, elements }, signal)
      log(`${masks} subjects around them`)
    }
    // Written before the long steps, so that a run stopped in one of them finds the named elements
    // next time and need not ask the server for them.
    store.write(id, kept)

    // Not awaited here: the measuring runs while the server completes what is hidden, and is
    // collected below. It is null if an earlier run's letters still hold.
    const letters = lettersMeanwhile(id, kept, signal)
    try {
      // An empty `pieces` means that nothing is hidden and counts as done. After a failed
      // completion the field stays absent, which makes the next run try again.
      if (!kept.pieces) kept = { ...kept, ...(await completed(id, kept, asked, context)) }
      if (letters) {
        begin('letters')
        send('cut', 0.6)
        const measured = await letters.ended
        throwIfCancelled(signal)
        if (measured) {
          kept = { ...kept, letters: measured }
          log(
            Object.entries(measured)
              .map(([element, { font }]) => `${element} ${font.family}`)
              .join('\n'),
          )
        }
      }
    } finally {
      // It reads the folder that the next run may begin anew.
      await letters?.stop()
    }

    send('cut', 0.8)
    begin('cut')
    // With nothing hidden, the cut made for measuring the letters had the same empty `pieces`, so
    // it is not made a second time.
    if (!isCut(store.cutsOf(id), kept)) {
      const { cut, background } = await kit(
        'cutPicture',
        { dir, elements, pieces: kept.pieces ?? {} },
        signal,
      )
      log(`${cut} of ${elements.length} cut out${background ? ', and the background' : ''}`)
    }
    // Only letters measured in this run come here; for reused ones `letters` is null.
    if (letters && kept.letters) kept = { ...kept, letters: await lettersOfWhole(id, kept, signal) }
    store.write(
      id,
      store.cutsOf(id)?.cuts[BACKGROUND]
        ? { ...kept, elements: withBackground(elements, asked.names) }
        : { ...kept, noBackground: true },
    )
    return { status: 200, json: { ...store.shown(id) } }
  }

  /** Reads the picture and has its elements named, unless they are known. What was there stays until both are done. */
  async function readAnew(
    id: string,
    known: KeptElements | null,
    asked: Asked,
    { signal, send, begin, log, asking }: FindingContext,
  ): Promise<KeptElements | ServerAnswer> {
    const dir = store.dirOf(id)
    const freshDir = unfinished(dir)
    try {
      begin('read')
      send('scan', 0.1)
      const file = projects.videoPathOf(id)
      if (!file) return { status: 404, json: { code: 'no-video' } }
      const read = await kit('readPicture', { file, dir: freshDir, longest: STILL_MAX_EDGE }, signal)
      const { width, height, words, subjects } = read
      log(`${width}x${height}, ${words.length} words, ${subjects} subjects`)

      let kept = known
      // Known elements skip the upload and the AI; only the picture in the folder is made anew.
      if (!kept) {
        send('upload', 0)
        begin('upload')
        const sent = await sendScan(id, 0, join(freshDir, 'sent.jpg'), signal)
        if (sent.status !== 200) return sent
        send('looking', 0)
        begin('find', 'claude')
        const answer = await asking(task =>
          call('POST', pathTo('/api/projects/:id/elements', { id }), { task, words, ...asked }),
        )
        if (answer.status !== 200 || !Array.isArray(answer.json.elements)) return answer
        kept = { width, height, elements: elementsOf(answer.json.elements), at: Date.now() }
        log(kept.elements.map(({ id: name, kind, title }) => `${name} ${kind} ${title}`).join('\n'))
      }
      // The old folder has to go first, as a rename cannot replace one that has files in it. Its
      // cuts and fonts go too, so the steps after this one make them again.
      await rm(dir, { recursive: true, force: true })
      await rename(freshDir, dir)
      return kept
    } finally {
      // After the rename nothing lies here any more, and `force` lets that pass. On each earlier
      // way out this removes the half-made folder.
      await rm(freshDir, { recursive: true, force: true })
    }
  }

  const sendScan = async (id: string, index: number, file: string, signal: AbortSignal) => {
    const bytes = await readFile(file)
    return orCancelled(
      upload(pathTo('/api/projects/:id/scan/:index', { id, index }), bytes, 'image/jpeg', {}, signal),
      signal,
    )
  }

  /** Fitting fonts takes long, and needs neither the server nor the other measurements. */
  function lettersMeanwhile(
    id: string,
    { elements, pieces = {}, letters }: KeptElements,
    signal: AbortSignal,
  ) {
    const dir = store.dirOf(id)
    // One missing font file has all the letters measured again. An empty record passes, so a
    // picture without words is not measured on each run.
    const isMeasured = letters && Object.values(letters).every(({ font }) => existsSync(join(dir, font.file)))
    if (isMeasured) return null
    const stopping = new AbortController()
    // Ends with the run's own cancellation or with `stop`, whichever comes first.
    const either = AbortSignal.any([signal, stopping.signal])
    async function measure(): Promise<Record<string, LetterFit>> {
      if (!elements.some(({ text }) => text)) return {}
      // With the background: where nothing is covered, this cut is the last one as well.
      await kit('cutPicture', { dir, elements, pieces }, either)
      return measureLetters(kit, await fonts(), { dir, elements }, either)
    }
    // Caught at once, because nobody awaits this promise while the completion runs. So `ended`
    // never rejects: it gives null on failure, and a stop is not reported.
    const ended = measure().catch(error => {
      if (!either.aborted) report('Measuring the letters of a picture', error)
      return null // the words stay pictures until a later run
    })
    return {
      ended,
      // Aborting alone is not enough: the wait makes sure that the measuring has ended before the
      // turn passes to the next run. Once it is done, both steps change nothing.
      async stop() {
        stopping.abort()
        await ended
      },
    }
  }

  /** Words that something covers were measured with holes in them. Now that they are whole, they are measured anew. */
  async function lettersOfWhole(
    id: string,
    { elements, pieces, letters }: KeptElements,
    signal: AbortSignal,
  ) {
    // Only elements with words and at least one piece. If E1 and E2 have letters and just E2 was
    // covered, E2 is measured again and E1 keeps its fit; E2 keeps its old one too if no font fits
    // now.
    const mended = elements.filter(({ id: element, text }) => text && pieces?.[element]?.length)
    if (mended.length === 0) return letters
    try {
      const asked = { dir: store.dirOf(id), elements: mended }
      return { ...letters, ...(await measureLetters(kit, await fonts(), asked, signal)) }
    } catch (error) {
      // A cancellation must end the run; other errors leave the letters as first measured.
      throwIfCancelled(signal)
      report('Measuring the letters of covered words', error)
      return letters
    }
  }

  /** Has the server draw what lies hidden behind other elements. Without its answer a later run asks again. */
  async function completed(
    id: string,
    { elements }: KeptElements,
    asked: Asked,
    { signal, send, begin, log, asking }: FindingContext,
  ): Promise<Pick<KeptElements, 'pieces'>> {
    begin('hidden')
    const covered = await kit('hiddenPicture', { dir: store.dirOf(id), elements }, signal)
    log(covered.map(({ id: name, title, width, height }) => `${name} ${title} ${width}x${height}`).join('\n'))
    if (covered.length === 0) return { pieces: {} }

    send('complete', 0)
    begin('upload')
    let answer: ServerAnswer = { status: 200, json: {} }
    // The index runs on over all elements: two files of the first and one of the second go up as
    // 0, 1 and 2. The first refused upload ends the loop, and its answer skips the request below.
    for (const [index, file] of covered.flatMap(({ files }) => files).entries()) {
      answer = await sendScan(id, index, file, signal)
      if (answer.status !== 200) break
    }
    begin('complete', 'claude')
    if (answer.status === 200) {
      const named = covered.map(({ id: name, title, text }) => ({ id: name, title, text }))
      answer = await asking(task =>
        call('POST', pathTo('/api/projects/:id/complete', { id }), { task, elements: named, ...asked }),
      )
    }
    const pieces = answer.status === 200 ? piecesOf(answer.json.pieces, covered) : null
    if (pieces) return { pieces }
    log(`not completed: ${asString(answer.json.code) || answer.status}`)
    return {}
  }

  return find
}

/** The letters were measured on the same cut, or an earlier run came as far. */
const isCut = (cuts: ElementCuts | null, { elements, pieces = {} }: KeptElements) =>
  cuts !== null &&
  [BACKGROUND, ...elements.map(({ id }) => id)].every(id => Object.hasOwn(cuts.cuts, id)) &&
  isDeepStrictEqual(cuts.pieces, pieces)
