// What the agent did on its way to an answer: paragraphs, and between them its steps, folded into groups.
import {
  CircleAlert,
  Copy,
  Eye,
  FileText,
  Film,
  LoaderCircle,
  type LucideIcon,
  Package,
  Pencil,
  Terminal,
  Trash2,
  Wrench,
} from 'lucide-react'
import { memo, useState } from 'react'
import type { Facts } from '../../../../kits/chat-view/agentRecorder'
import { ChatFold } from '../../../../kits/chat-view/ChatAnswer'
import { CHAT_TEXT } from '../../../../kits/chat-view/ChatView'
import { plainText } from '../../../../kits/chat-view/plainText'
import type { BuildError } from '../../../../kits/chat-view/turnEvents'
import type { TurnRow } from '../../../../kits/chat-view/turnRows'
import { cn } from '../../../../kits/cn'
import type { CommandAsk } from '../../../bridge/agent'
import { Button } from '../components/ui/button'
import { bridge, ryAddress } from '../state/bridge'
import type { StepKind } from '../words/chat'
import { useStrings } from '../words/useStrings'
import { PictureViewer } from './PictureViewer'
import { folderOf, groupTitle, wordsOfRow } from './rowWords'

/**
 * Turns the flat rows of a turn into paragraphs and foldable groups. segmentsOf cuts the list at
 * text rows; Process draws a text as a Paragraph and a group as a ChatFold, in which Row hands
 * steps to StepRow and draws other rows as plain lines. wordsOfRow supplies the words of a step
 * and the kind that is looked up in this table, using the facts stored under the row's call. A
 * waiting command finds its row by row id, and AskLine sends the member's answer over the bridge.
 */
const ICONS: Record<StepKind, LucideIcon> = {
  read: FileText,
  write: Pencil,
  copy: Copy,
  trash: Trash2,
  build: Package,
  render: Eye,
  video: Film,
  command: Terminal,
  other: Wrench,
}

/**
 * Either a text with an empty rows list, or a group with at least one row and no text. The key is
 * the id of the first row, so it stays the same while a group grows.
 */
type Segment = { key: string; text?: TurnRow; rows: TurnRow[] }
/**
 * A text row closes the group before it, and the next other row opens a new one. The kinds
 * thinking, tool, text, tool give three segments: a group of 2, the text, a group of 1. Two texts
 * in a row stay two segments.
 */
export function segmentsOf(rows: readonly TurnRow[]): Segment[] {
  const segments: Segment[] = []
  for (const row of rows) {
    const last = segments.at(-1)
    if (row.kind === 'text') segments.push({ key: row.id, text: row, rows: [] })
    else if (last && !last.text) last.rows.push(row)
    else segments.push({ key: row.id, rows: [row] })
  }
  return segments
}

export const Paragraph = ({ text, uiId, className }: { text: string; uiId?: string; className?: string }) => (
  <p data-ui-id={uiId} className={cn('wrap-anywhere select-text whitespace-pre-wrap', CHAT_TEXT, className)}>
    {plainText(text)}
  </p>
)

type ProcessProps = {
  rows: readonly TurnRow[]
  facts: Facts
  /** Where the pictures of the calls are: a run's id, or the folder of a run that was read. */
  run: string | null
  /**
   * Keyed by row id, like ofRow from pairAsks, and not by the row's call.
   */
  asks?: ReadonlyMap<string, CommandAsk>
  live?: boolean
}

/**
 * The memo compares props by identity, so new rows or facts must arrive as new objects; pushing
 * into the old array would leave the drawn process as it was.
 */
export const Process = memo(function Process({ rows, facts, run, asks, live = false }: ProcessProps) {
  const t = useStrings()
  // Holds just the folds that the member has toggled, by segment key. A missing key means that the
  // default below decides.
  const [chosen, setChosen] = useState<Readonly<Record<string, boolean>>>({})
  const segments = segmentsOf(rows)
  return segments.map(({ key, text, rows: group }, index) => {
    if (text) return <Paragraph key={key} text={text.body ?? text.summary} />
    // An untouched group opens while one of its rows waits for permission and folds again once the
    // ask is gone. After a toggle the member's choice stands, because a stored false is not
    // replaced by the default.
    const isOpen = chosen[key] ?? group.some(({ id }) => asks?.has(id))
    // New rows join the last segment or follow it, so no earlier group gets the spinner. If the
    // last segment is a text, no group has a live title.
    const isLive = live && index === segments.length - 1
    return (
      <ChatFold
        key={key}
        uiId="chat-rows-toggle"
        open={isOpen}
        onToggle={() => setChosen({ ...chosen, [key]: !isOpen })}
        title={
          isLive ? (
            <LiveTitle rows={group} facts={facts} />
          ) : (
            <>
              {group.some(({ state }) => state === 'error') && <FailureMark />}
              {groupTitle(t, group, facts)}
            </>
          )
        }
      >
        <div className="flex flex-col gap-1 border-l pl-3">
          {group.map(row => (
            <Row key={row.id} row={row} facts={facts} run={run} ask={asks?.get(row.id)} />
          ))}
        </div>
      </ChatFold>
    )
  })
})

const FailureMark = () => <CircleAlert className="mr-1.5 inline size-4 shrink-0 align-[-3px] text-failure" />
const Spinner = () => <LoaderCircle className="mr-1.5 inline size-4 shrink-0 animate-spin align-[-3px]" />

function LiveTitle({ rows, facts }: { rows: readonly TurnRow[]; facts: Facts }) {
  const { agent } = useStrings()
  // Takes the last step and not the last row, so thinking that follows a command leaves the
  // command in the title. A group without steps shows the title of its last row, which exists
  // because segmentsOf never makes an empty group.
  const step = rows.findLast(row => row.step)
  const words = step && wordsOfRow(agent, step, facts)
  return (
    <>
      <Spinner />
      {words ? `${words.verb} ${words.target}`.trim() : rows.at(-1)!.title}
    </>
  )
}

const Row = memo(function Row(props: { row: TurnRow; facts: Facts; run: string | null; ask?: CommandAsk }) {
  // Other kinds are drawn as a line of text, with their title in front for thinking and errors.
  if (props.row.step) return <StepRow {...props} />
  const { kind, title, body, summary, state } = props.row
  return (
    <p
      data-ui-id={`chat-row-${kind}`}
      className={cn(
        'wrap-anywhere select-text whitespace-pre-wrap text-[13px] text-muted-foreground leading-5',
        state === 'error' && 'text-failure',
      )}
    >
      {(kind === 'thinking' || kind === 'error') && `${title} · `}
      {plainText(body ?? summary)}
    </p>
  )
})

export function StepRow({
  row,
  facts,
  run,
  ask,
}: {
  row: TurnRow
  facts: Facts
  run: string | null
  ask?: CommandAsk
}) {
  const { agent } = useStrings()
  // Row checks for a step before it comes here. Any other caller must do the same, since a row
  // without one would throw below.
  const step = row.step!
  // Undefined when the row has no call or nothing is recorded for it yet; build errors and
  // pictures are then left out.
  const known = row.call ? facts[row.call] : undefined
  const { icon, verb, target, detail } = wordsOfRow(agent, row, facts)
  const Icon = ICONS[icon]
  const isFailed = row.state === 'error'
  const buildErrors = known?.build?.ok === false ? known.build.errors : undefined
  // A command shows its output whether it failed or not, other tools just after a failure. There
  // the build errors come before the step's own output: a failed build with 2 errors gives two
  // lines.
  const output =
    step.tool === 'run_command'
      ? step.output
      : isFailed
        ? (buildErrors?.map(errorLine).join('\n') ?? step.output)
        : undefined
  // While permission is awaited, the command of the ask stands in place of the target, so the
  // member reads what would run and not the row's own text. The spinner goes before the failure
  // mark for as long as the status is 'running'.
  return (
    <div
      data-ui-id={`chat-row-${step.tool ?? 'step'}`}
      className="flex min-w-0 flex-col gap-1.5 text-[13px] leading-5"
    >
      <p className="wrap-anywhere select-text text-muted-foreground">
        {step.status === 'running' ? (
          <Spinner />
        ) : isFailed ? (
          <FailureMark />
        ) : (
          <Icon className="mr-1.5 inline size-3.5 align-[-2px]" />
        )}
        {verb && `${verb} `}
        <span className="whitespace-pre-wrap font-mono text-foreground/80 text-xs">
          {ask ? ask.command : target}
        </span>
        {detail && ` · ${detail}`}
      </p>
      {output?.trimEnd() && (
        <pre className="max-h-40 select-text overflow-auto whitespace-pre-wrap rounded-md bg-foreground/4 p-2 font-mono text-xs">
          {output.trimEnd()}
        </pre>
      )}
      {ask && <AskLine ask={ask} />}
      {run && known && known.images.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {known.images.map(number => (
            <Thumb key={number} run={run} number={number} />
          ))}
        </div>
      )}
    </div>
  )
}

const errorLine = ({ file, line, column, message }: BuildError) =>
  file ? `${file}:${line}:${column} ${message}` : message

function AskLine({ ask }: { ask: CommandAsk }) {
  const { agent } = useStrings()
  // The ask is answered by its task. Nothing is stored here, so both buttons stay until the ask is
  // no longer passed in.
  const answer = (isAllowed: boolean) => void bridge().agentAnswer(ask.task, isAllowed)
  return (
    <div data-ui-id="command-ask" className="flex flex-wrap items-center gap-2">
      <span>{agent.askRun(folderOf(ask.cwd))}</span>
      <Button size="xs" variant="brand" data-ui-id="command-allow" onClick={() => answer(true)}>
        {agent.allow}
      </Button>
      <Button size="xs" variant="outline" data-ui-id="command-deny" onClick={() => answer(false)}>
        {agent.deny}
      </Button>
    </div>
  )
}

function Thumb({ run, number }: { run: string; number: number }) {
  const { agent } = useStrings()
  const [isOpen, setOpen] = useState(false)
  const address = ryAddress(run.includes('/') ? `ry://${run}/${number}` : `ry://agent-image/${run}/${number}`)
  return (
    <>
      <button
        type="button"
        data-ui-id="chat-row-picture"
        aria-label={agent.picture}
        onClick={() => setOpen(true)}
        className="rounded-md border outline-none focus-visible:ring-[3px] focus-visible:ring-ring/50"
      >
        <img src={address} alt="" loading="lazy" className="h-12 max-w-24 rounded-md object-contain" />
      </button>
      <PictureViewer address={isOpen ? address : null} title={agent.picture} onClose={() => setOpen(false)} />
    </>
  )
}
