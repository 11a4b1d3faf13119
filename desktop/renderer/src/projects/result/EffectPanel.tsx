// Beside the players: what the member has picked, how its making goes, and every value of it that can go into the
// chat.
import { ArrowRight, Ellipsis, MessageSquare, Plus, RotateCw } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import { plainText } from '../../../../../kits/chat-view/plainText'
import { cn } from '../../../../../kits/cn'
import type { ExportTask } from '../../../../bridge/exports'
import type { FoundElements, PictureElement, Span } from '../../../../bridge/found'
import type { Project } from '../../../../bridge/projects'
import type { GetHubResult, ResultLine } from '../../../../bridge/videoResult'
import { FIND_PICTURE, MAKE, makeCourse } from '../../art/courses'
import { Recipe } from '../../art/Recipe'
import { addChip } from '../../chat/toChat'
import { Button } from '../../components/ui/button'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../components/ui/dropdownMenu'
import { showPack } from '../../gallery/store'
import { clockTenths } from '../../lib/times'
import { setState } from '../../state/appState'
import { bridge } from '../../state/bridge'
import { isActive } from '../../tasks/exports'
import { TaskIdItem } from '../../tasks/TaskIdItem'
import { useStrings } from '../../words/useStrings'
import { useProjectStrings } from '../list/runFailure'
import { EffectFacts, ElementFacts } from '../stage/Facts'
import type { DetailRow } from './detailRows'
import { MakeEffect } from './MakeButtons'
import { type PanelRow, panelRows, partOf, rowName } from './panelRows'
import { NO_STYLE_DOT, type ResultModel, type StyleView } from './resultModel'
import type { MakeState } from './useMakes'

export function EffectPanel(props: {
  project: Project
  /** The id that the member sends when asking for help. */
  taskId: string | null
  result: GetHubResult
  model: ResultModel
  view: StyleView | null
  line: ResultLine | null
  onPick: (line: ResultLine) => void
  canvas: { width: number; height: number } | null
  /** Of the linked effect. */
  rows: DetailRow[]
  /** Where the linked effect lies in the Effects folder. */
  folder: string | null
  cutPicture: string | null
  /** The stretches of the style. */
  spans: Span[]
  onPlay: (span: Span) => void
  make: MakeState | null
  /** The style's effect is here already, but the library does not list it yet. */
  reading: boolean
  /** The made effect that My Effects can open. */
  openable: string | null
  /** Whether looks are drawn. */
  drawn: boolean
  /** Edits the words of the picked element. */
  textControl?: ReactNode
  element?: { found: FoundElements; element: PictureElement } | null
}) {
  const { project, taskId, result, model, view, line, onPick, spans, onPlay, make, reading, openable } = props
  const { textControl, element = null } = props
  const t = useProjectStrings(project)
  const isDrawn = view !== null && !view.linked && props.drawn
  const hasFactsOnly = view !== null && !view.linked && !isDrawn && !reading
  const task = make?.task ?? null
  const lines = view ? view.lines : result.lines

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

function Making({ task, isElement }: { task: ExportTask; isElement: boolean }) {
  if (isElement) return <Recipe courses={FIND_PICTURE} at="serve" />
  return <Recipe courses={MAKE} at={task.state === 'queued' ? null : makeCourse(task.step)} />
}

export function MakeRow(props: { project: Project; view: StyleView; make: MakeState | null }) {
  const { project, view, make } = props
  const t = useStrings()
  const task = make?.task
  if (task && isActive(task)) return null
  if (make?.inChat) {
    return (
      <Bar words={t.fx.makingInChat}>
        <Button
          variant="outline"
          size="sm"
          data-ui-id="making-chat"
          onClick={() => setState({ chatOpen: true })}
        >
          <MessageSquare />
          {t.tasks.openChat}
        </Button>
      </Bar>
    )
  }
  if (task) {
    const stopped = task.state === 'stopped'
    return (
      <Bar uiId="making-bar" words={stopped ? t.seg.oneStopped : t.seg.oneFailed} failed={!stopped}>
        <Button
          variant="outline"
          size="sm"
          data-ui-id="making-go-on"
          onClick={() => void bridge().exportRetry(task.id)}
        >
          <RotateCw />
          {stopped ? t.exports.goOn : t.exports.retry}
        </Button>
      </Bar>
    )
  }
  if (view.linked) return null
  return <MakeEffect project={project} styleId={view.style.id} title={view.style.title} />
}

const Bar = (props: { uiId?: string; words: string; failed?: boolean; children: ReactNode }) => (
  <div
    data-ui-id={props.uiId}
    className="flex flex-wrap items-center justify-between gap-2 rounded-lg border bg-card px-3 py-2"
  >
    <p
      role="status"
      className={cn('min-w-0 flex-1', props.failed ? 'text-failure' : 'text-muted-foreground')}
    >
      {props.words}
    </p>
    {props.children}
  </div>
)

export function TypeMenu(props: { view: StyleView; taskId: string | null; children?: ReactNode }) {
  const { view, taskId, children } = props
  const { more } = useStrings()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="icon-xs"
          data-ui-id="effect-more"
          aria-label={more}
          title={more}
          className="-my-0.5 -mr-1.5"
        >
          <Ellipsis />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="min-w-48">
        {children}
        {taskId && <TaskIdItem id={taskId} part={partOf(view.style.id)} />}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

export function PropertyRow(props: { row: PanelRow; name: string | null; control?: ReactNode }) {
  const { row, name, control } = props
  const { property, shown, chip, shared } = row
  const t = useStrings()
  return (
    <div
      data-ui-id={`prop-${row.key}`}
      className="group/row -mx-1.5 flex min-h-8 items-center gap-2 rounded-md px-1.5 py-1 hover:bg-foreground/4"
    >
      <span className="w-[42%] min-w-0 shrink-0 leading-snug">
        <code className="wrap-anywhere text-[11px]">{property}</code>
        {name && <span className="text-muted-foreground text-xs"> ({name})</span>}
        {shared && (
          <span className="ml-1.5 whitespace-nowrap rounded bg-foreground/8 px-1 py-px text-[10px]">
            {t.detail.shared}
          </span>
        )}
      </span>
      <span className="flex min-w-0 flex-1 items-center gap-1.5">
        {control ?? (
          <>
            {shown.kind === 'color' && shown.value.startsWith('#') && (
              <span
                className="size-3.5 shrink-0 rounded-[4px] ring-1 ring-foreground/20 ring-inset"
                style={{ background: shown.value }}
              />
            )}
            <span className="wrap-anywhere min-w-0 select-text whitespace-pre-line">{shown.value}</span>
          </>
        )}
      </span>
      {chip && (
        <Button
          variant="ghost"
          data-ui-id={`prop-add-${row.key}`}
          aria-label={t.addToChat}
          title={t.addToChat}
          onClick={() => addChip(chip)}
          className="size-6 rounded p-0 opacity-0 focus-visible:opacity-100 group-hover/row:opacity-100"
        >
          <Plus />
        </Button>
      )}
    </div>
  )
}

export const TextList = memo(function TextList(props: {
  lines: ResultLine[]
  model: ResultModel
  picked: ResultLine | null
  onPick: (line: ResultLine) => void
}) {
  const { lines, model, picked, onPick } = props
  return (
    <div className="-mx-1.5 flex flex-col">
      {lines.map(line => (
        <button
          key={line.id}
          type="button"
          data-ui-id={`text-${line.id}`}
          aria-pressed={line.id === picked?.id}
          onClick={() => onPick(line)}
          className={cn(
            'flex h-8 items-center gap-2 rounded-md px-1.5 text-left outline-none',
            '[contain-intrinsic-height:32px] [content-visibility:auto] focus-visible:ring-[3px] focus-visible:ring-ring/50',
            line.id === picked?.id ? 'bg-accent' : 'hover:bg-foreground/4',
          )}
        >
          <span
            className={cn('size-2 shrink-0 rounded-full', model.byLine.get(line.id)?.dot ?? NO_STYLE_DOT)}
          />
          <span className="min-w-0 flex-1 truncate">{line.text}</span>
          <span className="text-muted-foreground text-xs tabular-nums">{clockTenths(line.start)}</span>
        </button>
      ))}
    </div>
  )
})
