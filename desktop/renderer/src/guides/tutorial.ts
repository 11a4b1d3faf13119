// Plays the tutorial: a picture on which everything is ready already, and a chat that was recorded. What it presses are
// the controls that the member would press.
import en from '../../../../howto/Pic/guide.en.md?raw'
import zh from '../../../../howto/Pic/guide.zh.md?raw'
import { parseGuide } from '../../../../kits/help-tips/guideMarkdown'
import { guideProgress } from '../../../../kits/help-tips/guideSteps'
import {
  guideStore,
  isDoneIn,
  loadGuideProgress,
  openGuidePanel,
  registerGuideDoc,
  resetMarks,
} from '../../../../kits/help-tips/guideStore'
import { setHelpPages } from '../../../../kits/help-tips/helpHost'
import { useStore as useGuideStore } from '../../../../kits/help-tips/store'
import { linkedEffect } from '../../../../shared/effectFormat'
import { HOWTO_LOOK, HOWTO_MOVES, type HowtoLook, type HowtoMove } from '../../../../shared/howto'
import { HOWTO } from '../../../../shared/projectIds'
import type { NamesLanguage } from '../../../bridge/account'
import type { GetHubResult } from '../../../bridge/videoResult'
import { confirmAsk } from '../components/ui/confirm'
import { getGallery, loadGallery, showPack } from '../gallery/store'
import { reloadProjects } from '../projects/list/loadProjects'
import { elementsOf } from '../projects/pictures/pictureElements'
import { readResult } from '../projects/result/readResult'
import { getState, openProject, openTab, setState, subscribeState, useStore } from '../state/appState'
import { bridge } from '../state/bridge'
import { createStore } from '../state/createStore'
import { langNow } from '../state/lang'
import { getProjects, isMade, setAgain } from '../state/projects'
import { stringsFor } from '../words/useStrings'

/**
 * The AI's answer starts as 'talking' and ends as 'done' or 'failed'; only undoTalk makes it
 * 'undone'.
 */
export type HowtoMessage = { id: number; kind: HowtoMove } & (
  | { who: 'member'; text: string }
  | {
      who: 'ai'
      /** As far as it is typed. */
      text: string
      steps: string[]
      /** What the steps fold into once they are done. */
      fold?: string
      state: 'talking' | 'done' | 'failed' | 'undone'
    }
)
type AiMessage = Extract<HowtoMessage, { who: 'ai' }>

/**
 * started, welcomed and hidden are read back from storage when the page loads; the others begin
 * anew with each load.
 */
type HowtoState = {
  opening: boolean
  started: boolean
  welcomed: boolean
  hidden: boolean
  /** The guide sent the member to My Effects, and goes on there. */
  away: boolean
  messages: HowtoMessage[]
  talking: boolean
}

/**
 * The storage key, then the one value that means yes. Anything else found there reads as no.
 */
const KEYS = {
  started: ['lumaquill.howto', 'started'],
  hidden: ['lumaquill.howto.hidden', '1'],
  welcomed: ['lumaquill.howto.welcomed', '1'],
} as const
type Kept = keyof typeof KEYS

function isKept(name: Kept): boolean {
  const [key, value] = KEYS[name]
  try {
    return localStorage.getItem(key) === value
  } catch {
    return false // storage that refuses: the tutorial greets again
  }
}
/**
 * Sets the store before storage is tried, so a refused write still takes effect on the screen.
 */
function keep(name: Kept, on: boolean) {
  const [key, value] = KEYS[name]
  howto.set({ [name]: on })
  try {
    if (on) localStorage.setItem(key, value)
    else localStorage.removeItem(key)
  } catch {
    // it holds as long as the page
  }
}

const howto = createStore<HowtoState>({
  opening: false,
  started: isKept('started'),
  welcomed: isKept('welcomed'),
  hidden: isKept('hidden'),
  away: false,
  messages: [],
  talking: false,
})
export const useHowto = howto.use

export const GUIDE = 'howto.pic'
const guideText: Record<NamesLanguage, string> = { en, zh }

/** Both languages have the same steps. */
const steps = parseGuide(en)
export function useHowtoFinished(): boolean {
  const progress = guideProgress(steps, isDoneIn(useGuideStore(guideStore), GUIDE))!
  return progress.done === progress.total
}

const isOnHowto = () => {
  const { tab, project } = getState()
  return tab === 'project' && project === HOWTO
}
export const useOnHowto = () => useStore(({ tab, project }) => tab === 'project' && project === HOWTO)
const projectNow = () => getProjects().projects.find(({ id }) => id === HOWTO)

/**
 * Hiding also leaves the tutorial if it stands open, while showing it again opens nothing.
 */
export function showHowto(show: boolean) {
  keep('hidden', !show)
  if (!show && isOnHowto()) openTab('explore')
}
export const endWelcome = () => keep('welcomed', true)
export const comeBack = () => howto.set({ away: false })

/**
 * Starting counts as having been welcomed too, so both are kept.
 */
export function startHowto() {
  keep('welcomed', true)
  keep('started', true)
  openGuidePanel(GUIDE)
}

/**
 * A second call while one is running returns at once and does not wait for the first. The order
 * matters: the core opens the project, the list is read again, and only then is it chosen, so the
 * screen finds it in the list. A failure reaches the caller, with opening set back to false.
 */
export async function openHowto() {
  if (howto.get().opening) return
  howto.set({ opening: true })
  try {
    await bridge().howtoOpen(langNow())
    await reloadProjects()
    setState({ tab: 'project', project: HOWTO, projectView: 'editor', hub: 'get' })
  } finally {
    howto.set({ opening: false })
  }
}

const controlOf = (uiId: string) => document.querySelector<HTMLElement>(`[data-ui-id="${uiId}"]`)
const POLL_MS = 100
const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

/** False when it did not come true in time. */
async function until(isTrue: () => boolean, ms: number): Promise<boolean> {
  // The condition is asked before the first pause, so something already true costs no wait. The
  // time limit is looked at only between pauses, so the answer can come about one POLL_MS late.
  const endMs = performance.now() + ms
  while (!isTrue()) {
    if (performance.now() > endMs) return false
    await pause(POLL_MS)
  }
  return true
}

/** The member may have gone on to a picture of their own, where the same press would cost credits. */
function press(uiId: string): boolean {
  const control = isOnHowto() ? controlOf(uiId) : null
  control?.click()
  return control !== null
}

/** Brings the picture's elements into view, found if need be. False when that cannot be done, or is no longer wanted. */
async function showElements(isWanted = () => true): Promise<boolean> {
  if (!projectNow()) await openHowto()
  // Every wait here may outlast the wish for the page, so it is asked again before the state is
  // touched.
  if (!isWanted()) return false
  openProject(HOWTO)
  setState({ projectView: 'editor' })
  setAgain(HOWTO, null)
  // Any one of these controls shows that the editor is drawn. Running out of the 3 seconds is no
  // failure yet: isOut decides what happens next.
  const screens = ['pic-show-all', 'run-get', 'seg-action']
  await until(() => !isWanted() || screens.some(controlOf), 3000)
  if (!isWanted()) return false
  // Both are needed: the project can have a result before its control is drawn.
  const isOut = () => projectNow()?.hasResult === true && controlOf('pic-show-all') !== null
  if (!isOut()) {
    press('run-get')
    // Stops waiting early when the step is no longer wanted or the member goes elsewhere, so as
    // not to hold on for the full two minutes.
    if (!(await until(() => !isWanted() || !isOnHowto() || isOut(), 120_000))) return false
  }
  // The wait above also ends with true when the member has left. Asking both again leaves true for
  // one case only: the elements are out and still wanted.
  return isWanted() && isOnHowto()
}

/** The page that the guide is on its way to. */
let opening: { page: string; done: Promise<void> } | null = null

/** Opens the page that a step of the guide needs. A step that is pressed later wins; the same one again changes nothing. */
export function openPage(page: string): Promise<void> {
  if (opening?.page === page) return opening.done
  // Compares the object, not the page's name. After chat, export and chat again, the first chat
  // stays unwanted, though its page is the same as the last one's.
  const isWanted = () => opening === own
  const own = { page, done: Promise.resolve() }
  // Has to be set before goTo is called: goTo runs at once up to its first wait and may ask
  // isWanted on the way, which would already say no.
  opening = own
  own.done = goTo(page, isWanted).finally(() => {
    // A step that was overtaken must not clear the entry of the one that came after it.
    if (isWanted()) opening = null
  })
  return own.done
}

async function goTo(page: string, isWanted: () => boolean) {
  // 'fresh' needs the picture before its elements are made, so a finished one is reset, keeping
  // what the member saved. Every other page needs the elements out first; 'chat' and 'export' then
  // add their own part, and an unknown name ends there.
  if (page === 'fresh') {
    if (!projectNow()) await openHowto()
    openProject(HOWTO)
    setState({ projectView: 'editor' })
    const project = projectNow()
    if (project && isMade(project)) await clear({ keepSaved: true })
    return
  }
  if (!(await showElements(isWanted))) return
  if (page === 'chat') setState({ chatOpen: true })
  if (page === 'export') await showWhole(isWanted)
}

async function showWhole(isWanted: () => boolean) {
  const elements = await readElements()
  // Takes the element that stands for the whole picture, or else the first. With no elements the
  // title is undefined and effectOf gives null.
  const id = await effectOf((elements.find(({ whole }) => whole) ?? elements[0])?.title)
  if (!id || !isWanted()) return
  const isUnsaved = getGallery().installed.some(effect => effect.id === id && effect.unsaved)
  // Saved before the gallery is loaded, so that the list read next already knows the effect as
  // saved.
  if (isUnsaved) await bridge().saveElements([id])
  await loadGallery()
  if (!isWanted()) return
  // Set only at the very end: a step dropped on the way leaves the member where they are, and not
  // marked as away.
  howto.set({ away: true })
  showPack(id)
}

const readElements = async () => elementsOf(await bridge().segments(HOWTO))?.elements ?? []

async function effectOf(title: string | undefined): Promise<string | null> {
  const project = projectNow()
  if (!project || !title) return null
  return new Promise(resolve => {
    const end = (id: string | null) => {
      clearTimeout(timer)
      stop()
      resolve(id)
    }
    // Without a result in 4 seconds the answer is null, and the reading is stopped as well.
    const timer = setTimeout(() => end(null), 4000)
    const stop = readResult<GetHubResult>(project, ({ result }) => {
      const style = result?.styles.find(one => one.title === title)
      // Put off by a microtask because end uses stop, which has no value until readResult has
      // returned. A callback during that call would otherwise throw. Further results change
      // nothing, as a promise settles once.
      queueMicrotask(() => end(linkedEffect(style?.effect)))
    })
  })
}

/**
 * An id that is no longer in the list matches nothing, so a late change cannot bring back a
 * message that was cleared.
 */
const change = (id: number, patch: Partial<AiMessage>) =>
  howto.set(({ messages }) => ({
    messages: messages.map(message =>
      message.id === id ? ({ ...message, ...patch } as HowtoMessage) : message,
    ),
  }))

/** The recorded talk. Its motion is a real one: the core gives it to the effect meanwhile. */
export async function talk(kind: HowtoMove) {
  if (howto.get().talking) return
  howto.set({ talking: true })
  try {
    if (!(await showElements())) return
    const lang = langNow()
    const words = stringsFor(lang).howto
    const id = Date.now()
    const answer = id + 1
    // Becomes false when the messages are emptied during the talk, by a reset or a change of
    // language; the typing then stops.
    const isThere = () => howto.get().messages.some(message => message.id === answer)
    howto.set(({ messages }) => ({
      messages: [
        ...messages,
        { id, kind, who: 'member', text: words.asks[kind] },
        { id: answer, kind, who: 'ai', text: '', steps: [], state: 'talking' },
      ],
    }))
    // Asked for now and awaited after the steps, so both run side by side. The catch is attached
    // here because a refusal may come while the steps still play.
    const moved = bridge()
      .howtoMove(kind, true, lang)
      .catch(() => false)
    const steps = words.steps[kind]
    for (let count = 1; count <= steps.length; count++) {
      await pause(450)
      change(answer, { steps: steps.slice(0, count) })
    }
    if (!(await moved)) return change(answer, { state: 'failed' })
    change(answer, { fold: words.folds[kind] })
    await loadGallery().catch(() => {})
    await look(kind)
    const text = words.answers[kind]
    // The limit is 4 past the length so that the last piece is whole: with 10 letters, typed is 4,
    // 8 and 12, and the slice at 12 gives all 10.
    for (let typed = 4; typed < text.length + 4 && isThere(); typed += 4) {
      change(answer, { text: text.slice(0, typed) })
      await pause(22)
    }
    change(answer, { state: 'done' })
    press('get-toggle')
  } finally {
    howto.set({ talking: false })
  }
}

/** Tells the picture's screen what to show. */
async function look(kind: HowtoMove) {
  const elements = await readElements()
  const titleOf = (id: string) => elements.find(element => element.id === id)?.title ?? ''
  const { moving, whole } = HOWTO_MOVES[kind]
  const wholeTitle = whole && elements.find(element => element.whole)?.title
  // A move of the whole picture picks and shows that one title. Any other picks its moving element
  // and shows E0 beside it; an id that is not found gives an empty title.
  const picked = wholeTitle || titleOf(moving)
  const shown = wholeTitle ? [picked] : [picked, titleOf('E0')]
  const detail: HowtoLook = { picked, shown }
  dispatchEvent(new CustomEvent(HOWTO_LOOK, { detail }))
}

export async function undoTalk({ id, kind }: HowtoMessage) {
  // Only a yes from the core marks the message as undone; the gallery is read again either way.
  if (await bridge().howtoMove(kind, false, langNow())) change(id, { state: 'undone' })
  await loadGallery()
}

/** Only who was asked first loses what they put into My Effects. */
async function clear(how: { keepSaved: boolean }) {
  // Emptying the messages also ends an answer that is still being typed. Projects and gallery are
  // read after the reset, since before it they would give the old state.
  howto.set({ messages: [] })
  await bridge().howtoReset(how)
  await reloadProjects()
  await loadGallery()
}

export async function startOver() {
  const { howto: words } = stringsFor(langNow())
  const isSure = await confirmAsk({
    title: words.againTitle,
    body: words.againBody,
    ok: words.againOk,
    uiId: 'howto-reset-confirm',
    okUiId: 'howto-reset-ok',
    cancelUiId: 'howto-reset-cancel',
  })
  // Up to here nothing has been touched, so saying no leaves ticks, messages and effects as they
  // were.
  if (!isSure) return
  resetMarks(GUIDE)
  openProject(HOWTO)
  await clear({ keepSaved: false })
}

function registerGuide() {
  // The language is read once per call, so the guide has to be registered again whenever it
  // changes.
  const lang = langNow()
  const groupLabel = stringsFor(lang).howto.section
  registerGuideDoc({
    id: GUIDE,
    path: 'howto/Pic/Pic.md',
    markdown: guideText[lang],
    group: 'page',
    groupLabel,
  })
}

loadGuideProgress('lumaquill.help:help/progress.json')
// A page that fails to open is passed over in silence.
setHelpPages(page => void openPage(page).catch(() => {}))
registerGuide()

// Its elements are named in one language.
let spoken = langNow()
subscribeState(() => {
  // Runs on every change of the app's state, so anything but a new language leaves here. spoken is
  // updated before the work starts: state changes that the work itself makes then find it equal
  // and stop.
  if (langNow() === spoken) return
  spoken = langNow()
  registerGuide()
  howto.set({ messages: [] })
  if (isOnHowto()) void openHowto().catch(() => {})
})
