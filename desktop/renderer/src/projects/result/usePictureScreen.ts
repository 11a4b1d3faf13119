// What the screen of a picture's elements shows, and what its member does with them. PictureResult draws it.
import { useEffect, useMemo, useRef, useState } from 'react'
import { toast } from 'sonner'
import { plainText } from '../../../../../kits/chat-view/plainText'
import { HOWTO_LOOK, type HowtoLook } from '../../../../../shared/howto'
import { HOWTO } from '../../../../../shared/projectIds'
import type { Project } from '../../../../../shared/server/projects'
import type { MadeElement } from '../../../../bridge/pictures'
import type { ResultStyle } from '../../../../bridge/videoResult'
import { loadGallery, showMine } from '../../gallery/store'
import { withUndo } from '../../gallery/withUndo'
import { bridge } from '../../state/bridge'
import { resolveNames } from '../../state/projects'
import type { Work } from '../../tasks/estimate'
import { useProjectStrings } from '../list/runFailure'
import { elementsOf } from '../pictures/pictureElements'
import { readFound, useSetup } from '../setup/setupSteps'
import {
  type Addition,
  elementOf,
  firstLook,
  keepView,
  missingElement,
  pictureView,
  shownResult,
  styleOf,
  withId,
} from './pictureView'
import { currentOf } from './resultPick'
import { useMakes } from './useMakes'
import { useResult, useResultModel } from './useResultModel'

type Ids = ReadonlySet<string>
/**
 * Several states start from this one set, so it must not be changed in place; each change builds a
 * new set.
 */
const NONE: Ids = new Set()

export type PictureScreen = ReturnType<typeof usePictureScreen>

/**
 * Lays the member's unsettled changes over the result that was read: `added` and `gone` go through
 * shownResult into the model, and currentOf then picks from what is left. What the member looks at
 * lives in `view`, which keepView stores under the project's id after each change.
 */
export function usePictureScreen(project: Project, work: Work | null) {
  const { id, updatedAt } = project
  const { pic, kitchen, undo, removeFailed } = useProjectStrings(project)
  const read = useResult(project)
  const answer = useSetup(id).found
  const found = elementsOf(answer)
  const makes = useMakes(id)

  const [view, setView] = useState(() => pictureView(id))
  // Patches the newest state and not the one of this render, so two changes in a row do not undo
  // each other.
  const change = (patch: Partial<typeof view>) => setView(now => ({ ...now, ...patch }))
  // addOf waits for the bridge and would otherwise see only the view of the render that it started
  // in.
  const newestView = useRef(view)
  newestView.current = view
  useEffect(() => keepView(id, view), [id, view])
  /** Deleted here, though the result may still hold them. */
  const [gone, setGone] = useState(NONE)
  const [added, setAdded] = useState<ResultStyle[]>([])
  const [fresh, setFresh] = useState(NONE)
  const [adding, setAdding] = useState(false)
  const [saving, setSaving] = useState(false)
  const [refused, setRefused] = useState<string | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: it is read again with every change of the project
  useEffect(() => void readFound(id), [id, updatedAt])
  // Once the result holds an added style, the copy here is dropped. An id stays in `gone` only
  // while the result still has it: with `gone` holding 3 and 4 and a new result without 3, only 4
  // stays hidden.
  useEffect(() => {
    if (!read) return
    const isThere = (styleId: string) => read.styles.some(style => style.id === styleId)
    setAdded(now => now.filter(style => !isThere(style.id)))
    setGone(now => new Set([...now].filter(isThere)))
  }, [read])

  const shown = useMemo(() => read && shownResult(read, added, gone), [read, added, gone])
  const parts = useResultModel(project, shown)
  const { result, model, installedOf } = parts
  // While work is under way nothing is preselected: with null, currentOf goes to an unlinked style
  // whose task is running, else to the style of the first line.
  const pickedId = view.picked ?? (work ? null : firstLook(result))
  const picked = pickedId === null ? null : { kind: 'style' as const, id: pickedId }
  const current = currentOf(
    result,
    model,
    picked,
    ({ style }) => makes.tasks.get(style.id)?.state === 'running',
  )
  const currentId = current.view?.style.id ?? null
  // A null `shown` means that just the current element shows. An empty set is something else:
  // nothing shows.
  const isShown = (styleId: string) => view.shown?.has(styleId) ?? styleId === currentId
  // An element that belongs to another one has `of`. A style whose title was not found counts as a
  // part of its own, also while the answer is still out.
  const isPart = ({ title }: ResultStyle) => !elementOf(found, title)?.of
  const partIds = result.styles.filter(isPart).map(style => style.id)
  // Filtered through the model, so a tick left on a style that is no longer there has no effect on
  // saving or deleting.
  const ticked = model.styles.filter(({ style }) => view.ticked.has(style.id))

  /** Shows a new element at once; the project's result follows. */
  async function take(made: MadeElement) {
    // First its effect: a style without one would be offered for making. Its element last, so that both show at once.
    await loadGallery().catch(() => {})
    await readFound(id)
    setGone(now => withId(now, made.id, false)) // it may have the number of one that was deleted
    setAdded(now => [...now.filter(style => style.id !== made.id), styleOf(made)])
  }

  // The tutorial shows what it has just moved.
  useEffect(() => {
    // The effect has no dependency list, so the listener is replaced after each render and looks
    // titles up in the newest result. A title that is not there gives a null pick, and the usual
    // first choice applies.
    function onLook(event: Event) {
      const { picked: title, shown: titles } = (event as CustomEvent<HowtoLook>).detail
      const idsOf = (wanted: readonly string[]) =>
        result.styles.filter(style => wanted.includes(style.title)).map(style => style.id)
      change({ picked: idsOf([title])[0] ?? null, shown: new Set(idsOf(titles)) })
    }
    if (id !== HOWTO) return
    addEventListener(HOWTO_LOOK, onLook)
    return () => removeEventListener(HOWTO_LOOK, onLook)
  })

  /** A clear picture, or one that is covered whole, has no background. */
  const [refusedParts, setRefusedParts] = useState<readonly Addition[]>([])
  const missing = work ? null : missingElement(read, found, refusedParts)
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is asked for once, whatever else changes
  useEffect(() => {
    // One part is asked for at a time. An answer of null, also from a failed call, puts the part
    // into `refusedParts`, which missingElement gets, and `missing` is worked out anew.
    if (!missing) return
    let live = true
    const ask = missing === 'background' ? bridge().addBackground : bridge().addWhole
    ask(id, resolveNames())
      .catch(() => null) // the elements are all there without it
      .then(made => {
        if (!live) return
        if (made) return take(made)
        setRefusedParts(now => [...now, missing])
      })
      .catch(() => {})
    // After a change of project or part, or when the screen closes, a late answer must not reach
    // the state of what shows now.
    return () => {
      live = false
    }
  }, [id, missing])

  async function addOf(styleIds: string[]) {
    // Kept to tell later whether the member has moved on while the element was being made.
    const before = newestView.current
    setAdding(true)
    try {
      const made = await bridge()
        .addElement(id, styleIds, resolveNames())
        .catch(() => null)
      // Leaving here still runs the finally block, so `adding` ends after a failure too.
      if (!made) return void toast.error(pic.addFailed)
      await take(made)
      setFresh(now => withId(now, made.id, true))
      // Whoever went on to another element meanwhile stays there.
      const now = newestView.current
      // `shown` is compared by identity: showAll makes a new set even for the same ids, and that
      // already counts as moving on.
      if (now.picked === before.picked && now.shown === before.shown) change({ shown: null, picked: made.id })
      toast.success(pic.added(plainText(made.title)))
    } finally {
      setAdding(false)
    }
  }

  // The ids of the effects to save, not of the styles. Ticked styles without an installed effect,
  // or with one that is saved already, give nothing.
  const unsaved = ticked.flatMap(({ style }) => {
    const effect = installedOf(style.effect)
    return effect?.unsaved ? effect.id : []
  })
  // Part of the effects may fail. With 2 of 3 saved, the refusal and the toast for 2 both show and
  // the ticks are cleared; with none saved, the ticks stay for another try.
  async function save() {
    setSaving(true)
    setRefused(null)
    const saved = await bridge()
      .saveElements(unsaved)
      .catch(() => [])
    await loadGallery().catch(() => {})
    setSaving(false)
    if (saved.length < unsaved.length) setRefused(pic.saveFailed)
    if (saved.length === 0) return
    change({ ticked: NONE })
    toast.success(pic.savedToast(saved.length), {
      action: { label: kitchen.openMine, onClick: () => showMine(saved) },
    })
  }

  // The ids are taken now, so ticks set while it can still be undone change nothing. `hide` and
  // `unhide` touch only this screen; `go` is what asks the bridge to delete.
  function remove() {
    const ids = ticked.map(({ style }) => style.id)
    const [first] = ticked
    if (!first) return
    const bringBack = (back: string[]) =>
      setGone(now => new Set([...now].filter(styleId => !back.includes(styleId))))
    withUndo({
      message: ids.length === 1 ? pic.removedOne(plainText(first.style.title)) : pic.removedMany(ids.length),
      undo,
      hide() {
        setGone(now => new Set([...now, ...ids]))
        // The pick is dropped only when the current element is among those removed; spreading a
        // false or null value adds nothing to the patch.
        change({ ticked: NONE, ...(currentId && ids.includes(currentId) && { picked: null }) })
      },
      unhide: () => bringBack(ids),
      async go() {
        const deleted = await bridge()
          .deleteElements(id, ids)
          .catch((): string[] => [])
        // What the bridge did not report as deleted comes back. A failed call reports none, so
        // then all of them return.
        const kept = ids.filter(styleId => !deleted.includes(styleId))
        if (kept.length === 0) return
        toast.error(removeFailed)
        bringBack(kept)
      },
    })
  }

  return {
    ...parts,
    isRead: read !== null,
    found,
    makes,
    current: current.view,
    elementOf: (title: string) => elementOf(found, title),
    partIds,
    /** The whole picture will come, and stand before all others. */
    awaitsWhole:
      result.styles.length > 1 &&
      !refusedParts.includes('whole') &&
      (answer === undefined || found?.elements.some(({ whole }) => whole) === false),
    isShown,
    allShown:
      partIds.length > 0 &&
      model.styles.every(({ style }) => isShown(style.id) === partIds.includes(style.id)),
    shownIds: model.styles.map(({ style }) => style.id).filter(isShown),
    ticked,
    fresh,
    unsaved: unsaved.length,
    adding,
    saving,
    refused,
    // Also ends the choice of several elements, so that the picked one shows alone. An unknown id
    // changes nothing.
    pick(styleId: string) {
      if (!model.styles.some(({ style }) => style.id === styleId)) return
      setFresh(now => withId(now, styleId, false))
      change({ shown: null, picked: styleId })
    },
    // The first switch starts from what is on screen: with `a` current and `shown` null, switching
    // `b` on gives `a` and `b`.
    show: (styleId: string, on: boolean) =>
      change({ shown: withId(view.shown ?? new Set(currentId ? [currentId] : []), styleId, on) }),
    // Only the parts, since the elements inside them would show twice; tickAll below takes every
    // style of the model.
    showAll: (on: boolean) => change({ shown: new Set(on ? partIds : []) }),
    tick: (styleId: string, on: boolean) => change({ ticked: withId(view.ticked, styleId, on) }),
    tickAll: (on: boolean) =>
      change({ ticked: new Set(on ? model.styles.map(({ style }) => style.id) : []) }),
    addOf,
    save,
    remove,
  }
}
