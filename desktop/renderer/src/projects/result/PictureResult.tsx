// A picture beside its elements. Each is an effect of its own whose words can be typed anew.
import { LoaderCircle, Plus } from 'lucide-react'
import { useCallback, useLayoutEffect, useState } from 'react'
import { plainText } from '../../../../../kits/chat-view/plainText'
import { HOWTO } from '../../../../../shared/projectIds'
import type { Project } from '../../../../../shared/server/projects'
import { JobDone } from '../../art/JobDone'
import { useJobDone } from '../../art/useJobDone'
import { OfferErase, OfferIdeas } from '../../chat/offers'
import { ProgressRow } from '../../components/progress'
import { Button } from '../../components/ui/button'
import { useChatMenu } from '../../gallery/chatMenu'
import { folderOf } from '../../gallery/effectActions'
import { showPack } from '../../gallery/store'
import { useProjectLocal } from '../../state/projects'
import type { Work } from '../../tasks/estimate'
import { useProjectStrings } from '../list/runFailure'
import { useStopWork } from '../list/stopWork'
import { ElementText } from '../pictures/ElementText'
import { ElementThumb } from '../pictures/elements'
import { foundWords, withWords } from '../pictures/elementWords'
import { PictureBar } from '../pictures/PictureBar'
import { type ElementLayer, PictureCompare } from '../pictures/PictureCompare'
import { GetSetup } from '../setup/GetSetup'
import { EffectTray, type TrayItem } from '../stage/EffectTray'
import { PanelFooter, StageAndPanel } from '../stage/StageAndPanel'
import { cutPictureOf, effectRows } from './detailRows'
import { EffectPanel } from './EffectPanel'
import { MakeAll, todoOf } from './MakeButtons'
import { styleChip } from './panelRows'
import { makingOf } from './ResultStage'
import type { StyleView } from './resultModel'
import { madeCount } from './resultPick'
import { type PictureScreen, usePictureScreen } from './usePictureScreen'

/** What is being typed shows at once, long before it is saved. */
type Typing = { style: string; text: string } | null

/**
 * The key remounts the screen when the project changes, so the noted canvas size and half-typed
 * words of one project never carry over to the next.
 */
export const PictureResult = (props: { project: Project; work: Work | null }) => (
  <ElementsScreen key={props.project.id} {...props} />
)

function ElementsScreen({ project, work }: { project: Project; work: Work | null }) {
  const { id } = project
  const t = useProjectStrings(project)
  const local = useProjectLocal(id)
  const screen = usePictureScreen(project, work)
  const { isRead, result, model, packs, makes, found, current, installedOf, openableOf } = screen
  const chatMenu = useChatMenu()
  const stop = useStopWork(project)
  const [canvas, setCanvas] = useState<{ width: number; height: number } | null>(null)
  // The empty dependency list keeps this one function over all renders; that is right because
  // React never changes `setCanvas`.
  const noteSize = useCallback((width: number, height: number) => setCanvas({ width, height }), [])
  // Set by ElementText through `onTyping` and read by `layersOf`, which is how a letter typed in
  // the panel reaches the picture on the stage. Null means that nothing is being typed.
  const [typing, setTyping] = useState<Typing>(null)

  const count = result.styles.length
  const made = madeCount(result, makes.tasks)
  // Null means not known yet, which differs from false: nothing has been read so far. With 3
  // styles and 3 made it is true once no work runs, with 2 made it is false. The test for `count >
  // 0` keeps an empty result from passing as finished, since 0 made would equal 0 styles.
  const finished = isRead ? !work && count > 0 && made === count : null
  const [doneShown, clearDone] = useJobDone(id, finished, false)
  // The guide has more to say than that the job is done.
  useLayoutEffect(() => {
    // With no dependency list this runs after every render, and as a layout effect it runs before
    // the browser paints, so the done screen does not flash up in the guide. The test for
    // `doneShown` keeps the clearing from setting off render after render.
    if (doneShown && id === HOWTO) clearDone()
  })

  // The early returns have to stay below all hooks, because React needs the same hooks in the same
  // order on every render.
  if (!isRead) return null
  // An empty result leads back to the setup only while nothing runs. With work under way and no
  // styles yet, the screen below is drawn with its progress row.
  if (count === 0 && !work) return <GetSetup project={project} work={work} />

  // One switch for everything that acts on finished elements: the add button, the ticks on the
  // cards, the footer that makes all and the offer to erase. While work runs they are all withheld
  // together.
  const canChoose = !work && count > 0
  const cards = cardsOf(id, screen, canChoose)
  // Styles and elements share no id here, so they are joined by title. A style whose title fits no
  // element gives no element, and the picture, the text control and the offer to erase then do
  // without it.
  const elementOf = (view: StyleView | null) => (view ? screen.elementOf(view.style.title) : null)
  // The way back from an element to its style, undefined when no style has that element. The
  // callers below assert a result with `!`, so PictureCompare must hand back only ids of elements
  // that a style stands for.
  const viewOf = (elementId: string) => model.styles.find(view => elementOf(view)?.id === elementId)
  const element = elementOf(current)
  const effect = installedOf(current?.style.effect)
  // The first style in the order of the result whose effect can be opened, not the one that is
  // picked. Without any, JobDone gets no `onOpen`.
  const firstSaved = result.styles.map(style => openableOf(style.effect)).find(saved => saved !== null)
  // Undefined both for a style without a linked effect and for a pack that `packs` does not hold.
  // The panel then gets no value rows, no cut picture and no text control, so everything that
  // reads `current!.linked!` hangs on this being set.
  const pack = current?.linked ? packs.get(current.linked.effect.pack) : undefined
  const cutPicture = pack ? cutPictureOf(pack.template) : null
  // The fallback to an empty object leaves `ideas` undefined when nothing was found, when no style
  // is current or when no segment has its title; the offer of ideas is then left out.
  const { ideas } = found?.segments.find(({ title }) => title === current?.style.title) ?? {}
  // What would remain of the picture without the current element. It is empty when the current
  // element is the only part, and then erasing is not offered.
  const otherParts = screen.partIds.filter(part => part !== current?.style.id)

  return (
    <div data-ui-id="get-result" className="relative flex min-h-0 flex-1">
      <div inert={doneShown} className="flex min-h-0 min-w-0 flex-1">
        <StageAndPanel
          stage={
            <div className="flex flex-col gap-3">
              <PictureCompare
                projectId={id}
                here={local.here === true}
                size={local.size ?? null}
                found={found}
                shown={model.styles.flatMap(view => elementOf(view) ?? [])}
                picked={element?.id ?? null}
                onPick={elementId => screen.pick(viewOf(elementId)!.style.id)}
                onSize={noteSize}
                layers={layersOf(screen, typing)}
                onMenu={(event, elementId) => openMenu(event, viewOf(elementId)!.style.id)}
                action={
                  canChoose && (
                    <Button
                      variant="ghost"
                      size="icon-xs"
                      data-ui-id="pic-add"
                      aria-label={t.pic.add}
                      title={t.pic.add}
                      disabled={screen.adding || screen.shownIds.length === 0}
                      onClick={() => void screen.addOf(screen.shownIds)}
                    >
                      {screen.adding ? <LoaderCircle className="animate-spin" /> : <Plus />}
                    </Button>
                  )
                }
              />
              {work ? (
                <div data-ui-id="pic-bar">
                  <ProgressRow label={t.kitchen.stove} p={work.p} onStop={stop} />
                </div>
              ) : (
                <PictureBar
                  ticked={screen.ticked.length}
                  shown={screen.shownIds.length}
                  allShown={screen.allShown}
                  count={count}
                  unsaved={screen.unsaved}
                  busy={screen.saving}
                  made={made}
                  refused={screen.refused}
                  onTickAll={screen.tickAll}
                  onShowAll={screen.showAll}
                  onSave={() => void screen.save()}
                  onDelete={screen.remove}
                />
              )}
              <EffectTray
                loading={false}
                awaitsFirst={screen.awaitsWhole}
                items={cards}
                picked={current?.style.id ?? null}
                onPick={screen.pick}
                onTick={screen.tick}
                onShow={screen.show}
                onMenu={openMenu}
              />
            </div>
          }
          panel={
            <EffectPanel
              project={project}
              taskId={local.task ?? null}
              result={result}
              model={model}
              view={current}
              line={null}
              onPick={line => screen.pick(model.byLine.get(line.id)?.style.id ?? '')}
              canvas={canvas}
              rows={pack ? effectRows(pack.template, current!.linked!.cls, JSON.stringify(pack.cues)) : []}
              folder={effect && folderOf(effect)}
              cutPicture={cutPicture}
              spans={[]}
              onPlay={() => {}}
              make={current && makes.of(current)}
              reading={current !== null && !current.linked && screen.isReading(current.style.effect)}
              openable={openableOf(current?.style.effect)}
              drawn={false}
              element={found && element && { found, element }}
              textControl={
                current?.linked &&
                element?.text &&
                effect &&
                cutPicture && (
                  <ElementText
                    key={current.style.id}
                    projectId={id}
                    styleId={current.style.id}
                    effect={effect.id}
                    cue={pack?.cues.find(cue => cue.class === current.linked?.cls) ?? null}
                    original={foundWords(element.text)}
                    onTyping={text => setTyping(text === null ? null : { style: current.style.id, text })}
                  />
                )
              }
            />
          }
          footer={
            canChoose &&
            todoOf(screen).length > 0 && (
              <PanelFooter uiId="done">
                <MakeAll project={project} items={todoOf(screen)} />
              </PanelFooter>
            )
          }
        />
      </div>
      {doneShown && (
        <JobDone
          picture
          count={count}
          cards={cards}
          onClose={clearDone}
          onOpen={
            firstSaved
              ? () => {
                  // Clearing `doneShown` also lifts `inert` from the screen beneath, which would
                  // otherwise take neither clicks nor focus.
                  clearDone()
                  showPack(firstSaved)
                }
              : undefined
          }
        />
      )}
      {chatMenu.menu}
      {!work && ideas && ideas.length > 0 && <OfferIdeas project={id} ideas={ideas} />}
      <OfferErase
        offer={
          canChoose && current && element && !element.of && otherParts.length > 0
            ? {
                project: id,
                title: plainText(current.style.title),
                busy: screen.adding,
                // Erasing hands on the parts that stay and not the one that goes: with parts a, b
                // and c and b current, `addOf` gets a and c.
                run: () => void screen.addOf(otherParts),
              }
            : null
        }
      />
    </div>
  )

  // A function declaration is hoisted, so the JSX above can use it although it stands after the
  // return. Both the picture and the tray open their menus through it, and an id without a style
  // opens nothing.
  function openMenu(event: React.MouseEvent, styleId: string) {
    const view = model.styles.find(({ style }) => style.id === styleId)
    if (!view) return
    // The menu covers the whole selection only when it is opened on one of several ticked styles.
    // With A and B ticked, a menu on A gets the chips of both, while one on C gets C alone.
    // `includes` compares objects, so `ticked` has to hold the very views of `model.styles`.
    const isTicked = screen.ticked.length > 1 && screen.ticked.includes(view)
    chatMenu.open(event, (isTicked ? screen.ticked : [view]).map(styleChip))
  }
}

/**
 * Builds the cards for the tray and also for the done screen. Each joins a style with its element
 * by title and with its installed effect by `style.effect`; either may be absent, which leaves the
 * card without a thumbnail or the thumbnail without an effect.
 */
function cardsOf(projectId: string, screen: PictureScreen, canChoose: boolean): TrayItem[] {
  const { model, found, makes, installedOf, ticked, fresh } = screen
  const cards = model.styles.map(view => {
    const { style, dot } = view
    const element = screen.elementOf(style.title)
    const effect = installedOf(style.effect)
    // When nothing can be chosen, `ticked` and `saved` are left out altogether and not set to
    // false. `makingOf` likewise adds either a share, an end state or no field at all.
    return {
      isWhole: element?.whole === true,
      id: style.id,
      title: plainText(style.title),
      dot,
      picture: found && element && (
        <ElementThumb projectId={projectId} found={found} element={element} effect={effect?.id} />
      ),
      ...makingOf(makes.of(view).task),
      ...(canChoose && { ticked: ticked.includes(view), saved: effect !== null && !effect.unsaved }),
      shown: screen.isShown(style.id),
      fresh: fresh.has(style.id),
    }
  })
  // Cards of whole elements move to the front, and both groups keep their order: a, whole, b
  // becomes whole, a, b.
  return [...cards.filter(card => card.isWhole), ...cards.filter(card => !card.isWhole)]
}

/** The shown elements as they lie on each other. What the member changed is drawn live, the rest as it was cut out. */
function layersOf(
  { model, found, packs, installedOf, isShown, current }: PictureScreen,
  typing: Typing,
): ElementLayer[] {
  // The order of `found.elements` is kept, since it is the order in which the layers lie on each
  // other. An element without a style, or one that is not shown, gives an empty list and so drops
  // out. Before anything is found there are no layers.
  return (found?.elements ?? []).flatMap((element): ElementLayer[] => {
    const view = model.styles.find(({ style }) => style.title === element.title)
    if (!view || !isShown(view.style.id)) return []
    const { linked, style } = view
    const pack = linked && packs.get(linked.effect.pack)
    const cue = pack?.cues.find(each => each.class === linked?.cls)
    // Typed words count only for the style they belong to, and only if its cue has lines to
    // replace. An emptied field is still typed text, so the tests here and below are against null
    // and not for truth.
    const words = typing?.style === style.id && cue?.lines ? typing.text : null
    // Either the installed effect differs already or unsaved words are there. It is passed on with
    // the drawing, so a layer that is drawn just because typing may start can be told from one
    // that was changed.
    const isChanged = installedOf(style.effect)?.changed === true || words !== null
    // The words of the current element may be typed anew at any moment, and shall then show at once.
    const isAwaited = style.id === current?.style.id && Boolean(cue?.lines)
    // A live drawing needs the linked effect, its pack and its cue all at hand, and a reason to
    // draw: a change, or words that may be typed. In all other cases the cut-out picture stands
    // in, so a pack that is not there yet leaves no hole.
    if (!linked || !pack || !cue || !(isChanged || isAwaited)) return [{ element, drawing: null }]
    const { width, height, pack: effect } = linked.effect
    // The key names the effect and not its words, so it stays the same from letter to letter while
    // only `cue` changes. `ratio` is width by height, so a canvas of 1000 by 500 gives 2.
    const drawing = {
      key: `element:${effect}`,
      pack: effect,
      version: pack.version,
      ratio: width / height,
      cue: words === null ? cue : withWords(cue, words),
      isChanged,
    }
    return [{ element, drawing }]
  })
}
