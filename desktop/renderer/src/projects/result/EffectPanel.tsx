// Beside the players: what the member has picked, how its making goes, and every value of it that can go into the
// chat.
import { ArrowRight, RotateCw } from 'lucide-react'
import { Children, type ReactNode } from 'react'
import { plainText } from '../../../../../kits/chat-view/plainText'
import { cn } from '../../../../../kits/cn'
import { partOf } from '../../../../../shared/projectIds'
import type { PictureElement, ResultLine, Span } from '../../../../../shared/server/finder'
import type { Project } from '../../../../../shared/server/projects'
import type { ExportTask } from '../../../../bridge/exports'
import type { FoundElements } from '../../../../bridge/found'
import type { GetHubResult } from '../../../../bridge/videoResult'
import { FIND_PICTURE, MAKE, makeCourse } from '../../art/courses'
import { Recipe } from '../../art/Recipe'
import { MoreTrigger } from '../../components/MoreTrigger'
import { Button } from '../../components/ui/button'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem } from '../../components/ui/dropdownMenu'
import { showPack } from '../../gallery/store'
import { bridge } from '../../state/bridge'
import { isActive } from '../../tasks/exports'
import { TaskIdItem } from '../../tasks/TaskIdItem'
import { useProjectStrings } from '../list/runFailure'
import { EffectFacts, ElementFacts } from '../stage/Facts'
import type { DetailRow } from './detailRows'
import { MakeRow } from './MakeRow'
import { PropertyRow } from './PropertyRow'
import { panelRows, rowName } from './panelRows'
import { NO_STYLE_DOT, type ResultModel, type StyleView } from './resultModel'
import { TextList } from './TextList'
import type { MakeState } from './useMakes'

/**
 * Lays out the details of one style, or of one picture element, from props alone; it holds no
 * state of its own. The header names the style and carries the menu, and below it come the actions
 * for making, the progress of a running make, then either bare facts or a list of property rows,
 * and last the texts. Three flags worked out at the top, isDrawn, hasFactsOnly and task, decide
 * which of these appear. Picks, plays and opened packs go out through callbacks, the gallery store
 * and the bridge.
 */
export function EffectPanel(props: {
  project: Project
  /** The id that the member sends when asking for help. */
  taskId: string | null
  result: GetHubResult
  model: ResultModel
  /**
   * Null when no style applies: the title then falls back to the words for no style, and the text
   * list covers the whole result.
   */
  view: StyleView | null
  /**
   * Can be set while view is null, for a line that has no style; the detail section then shows a
   * note saying so.
   */
  line: ResultLine | null
  onPick: (line: ResultLine) => void
  /**
   * Null until the size of the video is known. It is not read here but reaches panelRows with the
   * other props.
   */
  canvas: { width: number; height: number } | null
  /** Of the linked effect. */
  rows: DetailRow[]
  /** Where the linked effect lies in the Effects folder. */
  folder: string | null
  cutPicture: string | null
  /** The stretches of the style. */
  spans: Span[]
  onPlay: (span: Span) => void
  /**
   * Null when there is no make to report; its task can be null as well, and both cases end up as a
   * null task below.
   */
  make: MakeState | null
  /** The style's effect is here already, but the style library does not list it yet. */
  reading: boolean
  /** The made effect that My Effects can open. */
  openable: string | null
  /** Whether looks are drawn. */
  drawn: boolean
  /** Edits the words of the picked element. */
  textControl?: ReactNode
  /**
   * Set for a picture element. It moves opening and retrying from the body into the header menu,
   * and switches the facts and the progress to their element form.
   */
  element?: { found: FoundElements; element: PictureElement } | null
}) {
  // The props object stays in use beside these names, because panelRows is handed all of it.
  const { project, taskId, result, model, view, line, onPick, spans, onPlay, make, reading, openable } = props
  // The default turns a left-out element into null, so that the check against null for Making
  // holds for both.
  const { textControl, element = null } = props
  const t = useProjectStrings(project)
  // True only for a style without a linked library effect while looks are drawn. With it, a look
  // that was not read gets the note that it is guessed.
  const isDrawn = view !== null && !view.linked && props.drawn
  // Nothing to list as properties: no linked effect, no drawn look, and no effect on its way into
  // the library. An unlinked style with drawn off and reading off gets facts; once reading turns
  // true, the same style gets the detail section instead.
  const hasFactsOnly = view !== null && !view.linked && !isDrawn && !reading
  const task = make?.task ?? null
  // A picked style narrows the texts to its own lines. The section appears only from two lines up,
  // since a single one leaves nothing to choose between.
  const lines = view ? view.lines : result.lines

  // The outer column fills at least the height of its parent, and the header sticks while the rest
  // scrolls. For a style, the making buttons are left out while its effect is being read in, so
  // that nobody starts another make of an effect that is already here.
  return (
    <div data-ui-id="details" className="flex min-h-full flex-col">
      <header
        data-ui-id="style-detail"
        className="sticky top-0 z-10 flex items-start gap-2 border-b bg-background px-4 py-3"
      >
        <span className={cn('mt-1.5 size-2.5 shrink-0 rounded-full', view ? view.dot : NO_STYLE_DOT)} />
        <h2 className="wrap-anywhere min-w-0 flex-1 font-semibold text-base leading-snug">
          {view ? plainText(view.style.title) : t.noStyle}
          {view && !hasFactsOnly && (
            <span className="block font-normal text-muted-foreground text-xs">
              {t.kinds[view.style.kind]}
            </span>
          )}
        </h2>
        {view && (
          <TypeMenu view={view} taskId={taskId}>
            {element && openable && (
              <DropdownMenuItem data-ui-id="made-open" onSelect={() => showPack(openable)}>
                <ArrowRight />
                {t.openMine}
              </DropdownMenuItem>
            )}
            {element && task && !isActive(task) && (
              <DropdownMenuItem data-ui-id="making-go-on" onSelect={() => void bridge().exportRetry(task.id)}>
                <RotateCw />
                {t.retry}
              </DropdownMenuItem>
            )}
          </TypeMenu>
        )}
      </header>

      <div className="flex flex-col gap-5 p-4">
        {view && !element && !reading && (
          <MakingParts>
            {openable && (
              <Button variant="outline" data-ui-id="made-open" onClick={() => showPack(openable)}>
                {t.openMine}
                <ArrowRight />
              </Button>
            )}
            <MakeRow project={project} view={view} make={make} />
          </MakingParts>
        )}
        {task && isActive(task) && <Making task={task} isElement={element !== null} />}
        {hasFactsOnly ? (
          element ? (
            <ElementFacts {...element} />
          ) : (
            <EffectFacts kind={view.style.kind} spans={spans} onPlay={onPlay} />
          )
        ) : (
          <section data-ui-id="detail">
            <Heading>{t.detail.title}</Heading>
            {isDrawn && !view?.read && <Note>{t.fx.lookGuessed}</Note>}
            {line && !view && <Note>{t.fx.noClass}</Note>}
            {panelRows({ ...props, isDrawn, element: element?.element ?? null }, t).map(row => (
              <PropertyRow
                key={row.key}
                row={row}
                name={rowName(row, t)}
                control={row.editable ? textControl : undefined}
              />
            ))}
          </section>
        )}
        {lines.length > 1 && (
          <section data-ui-id="get-words">
            <Heading>{view ? t.fx.textOfClass : t.fx.allText}</Heading>
            <TextList lines={lines} model={model} picked={line} onPick={onPick} />
          </section>
        )}
      </div>
    </div>
  )
}

const Heading = ({ children }: { children: ReactNode }) => (
  <h3 className="mb-1.5 font-medium text-muted-foreground text-xs">{children}</h3>
)
const Note = ({ children }: { children: ReactNode }) => (
  <p className="mb-2 rounded-md bg-foreground/5 px-2.5 py-1.5 text-muted-foreground">{children}</p>
)
/** Leaves no gap when there is nothing to say. */
const MakingParts = ({ children }: { children: ReactNode }) => (
  <div className="flex flex-col gap-2 empty:hidden">{children}</div>
)

/**
 * Rendered only for an active task. An element always shows the same course, since the state and
 * step of its task are not looked at.
 */
function Making({ task, isElement }: { task: ExportTask; isElement: boolean }) {
  if (isElement) return <Recipe courses={FIND_PICTURE} at="serve" />
  // A queued task has not begun, so no course is marked; after that, makeCourse turns the step of
  // the task into the course to mark.
  return <Recipe courses={MAKE} at={task.state === 'queued' ? null : makeCourse(task.step)} />
}

/**
 * The entries come in as children, so the panel decides what is offered, and the task id is added
 * last.
 */
function TypeMenu(props: { view: StyleView; taskId: string | null; children?: ReactNode }) {
  const { view, taskId, children } = props
  // Children.toArray drops null and false, which is what the conditional entries become when they
  // don't apply. Without this check a style with no task id and no entries would get a button that
  // opens an empty menu.
  if (!taskId && Children.toArray(children).length === 0) return null
  return (
    <DropdownMenu>
      <MoreTrigger uiId="effect-more" className="-my-0.5 -mr-1.5" />
      <DropdownMenuContent align="end" className="min-w-48">
        {children}
        {taskId && <TaskIdItem id={taskId} part={partOf(view.style.id)} />}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
