// The agent's side of the conversation: answers with what was done for them, and the one that is being written.
import { ArrowUpRight, Undo2 } from 'lucide-react'
import { memo, type ReactNode, useMemo, useState } from 'react'
import { storedTurn } from '../../../../kits/chat-view/agentRecorder'
import { ChatAnswer, ChatAnswerFooter, ChatFold } from '../../../../kits/chat-view/ChatAnswer'
import { ChatIconButton } from '../../../../kits/chat-view/ChatButtons'
import { CHAT_META } from '../../../../kits/chat-view/ChatView'
import { plainText } from '../../../../kits/chat-view/plainText'
import type { TurnRow } from '../../../../kits/chat-view/turnRows'
import type { AgentFacts, ChatMessage } from '../../../../shared/server/chat'
import type { CommandAsk } from '../../../bridge/agent'
import { Button } from '../components/ui/button'
import { showPack, useEffectWords, useGallery } from '../gallery/store'
import type { Strings } from '../words/tables'
import { useStrings } from '../words/useStrings'
import { pairAsks } from './asks'
import { commandCount, recorderWords } from './messages'
import { Paragraph, Process, StepRow } from './Process'
import { changeSummary, madeEffectFolders } from './rowWords'
import type { Thread } from './thread'
import { useRunSession } from './useRunSession'

/**
 * Memoized, so an answer is drawn again by its parent only when `message` or `onUndo` changes
 * identity. Callers should pass a stable `onUndo`, or every answer renders along with the list.
 */
export const Answer = memo(function Answer(props: {
  message: ChatMessage
  onUndo: (message: ChatMessage) => void
}) {
  const { message, onUndo } = props
  const { id, agent, undone = false, credits } = message
  const t = useStrings()
  const text = plainText(message.text)
  const events = agent?.events
  // Rebuilds the turn from its stored events, which is worth keeping between renders. Without
  // events there is no process to show, and the text stands alone.
  const turn = useMemo(
    () => (events && events.length > 0 ? storedTurn(events, recorderWords, message.text) : null),
    [events, message.text],
  )
  const made = useMadeEffects(agent)
  // An undone answer gets no summary, as its changes no longer hold. One without agent facts has
  // nothing to sum up.
  const summary = undone || !agent ? '' : summaryOf(t, agent, made.folders)
  // Where there are agent facts, theirs decides; the message's own flag counts only without them.
  const canUndo = !undone && (agent ? agent.canUndo : message.canUndo)
  const run = agent?.run ?? null
  const process = turn && <Process rows={turn.view.process} facts={turn.facts} run={run} />
  return (
    <div data-ui-id="chat-reply">
      <ChatAnswer
        footer={
          <ChatAnswerFooter
            answer={text}
            uiId={String(id)}
            actions={
              canUndo && (
                <ChatIconButton
                  icon={<Undo2 />}
                  label={t.undo}
                  uiId="chat-undo"
                  onClick={() => onUndo(message)}
                />
              )
            }
            facts={[
              summary,
              credits ? (
                <span key="cost" data-ui-id="chat-reply-cost">
                  {t.creditsUsed(credits)}
                </span>
              ) : null,
            ]}
          />
        }
      >
        {agent?.cut && run ? <WholeProcess run={run} fallback={process} /> : process}
        {text && (
          <Paragraph
            text={message.text}
            className={undone ? 'text-muted-foreground line-through' : undefined}
          />
        )}
        {agent?.end && agent.end !== 'unfinished' && (
          <p className="text-[13px] text-warning">{endWords(t, agent.end)}</p>
        )}
        {undone ? (
          <UndoneLine agent={agent} />
        ) : (
          made.effects.length > 0 && <EffectLinks effects={made.effects} />
        )}
      </ChatAnswer>
    </div>
  )
})

/**
 * An end without words of its own is shown as it came. The check for own keys keeps a value such
 * as `toString` from finding an inherited member.
 */
const endWords = ({ agent }: Strings, end: string) =>
  Object.hasOwn(agent.ended, end) ? agent.ended[end as keyof typeof agent.ended] : end

/**
 * The folders passed in are those that resolved to an effect, so the summary and the links rest on
 * the same lookup.
 */
const summaryOf = (t: Strings, agent: AgentFacts, made: readonly string[]) =>
  changeSummary(t.agent, agent.changes ?? [], commandCount(agent), made)

/**
 * With agent facts the line tells a restore that is still under way from a finished undo; other
 * messages have one general wording.
 */
function UndoneLine({ agent }: { agent?: AgentFacts }) {
  const t = useStrings()
  return (
    <p className={CHAT_META}>{agent ? (agent.restore ? t.agent.restoring : t.agent.undone) : t.undone}</p>
  )
}

type MadeEffect = { id: string; name: string }

/**
 * Turns the changes of an agent into effects that can be opened. `effects` holds each id once, for
 * the links; `folders` holds the folders that were matched to an id, for the summary. Both are
 * worked out anew when the installed effects change, so a link can appear after the answer does.
 */
function useMadeEffects(agent?: AgentFacts): { effects: MadeEffect[]; folders: string[] } {
  const installed = useGallery(gallery => gallery.installed)
  return useMemo(() => {
    const effects = new Map<string, MadeEffect>()
    const folders: string[] = []
    for (const folder of madeEffectFolders(agent?.changes ?? [], agent?.effect)) {
      // The path is rebuilt from group and name: group `Light` and name `Glow` match
      // `Effects/Light/Glow`, and without a group `Effects/Glow`.
      const here = installed.find(
        ({ group, name }) => folder === `Effects/${group ? `${group}/` : ''}${name}`,
      )
      // An effect that is not in the installed list can still be known from the agent's own facts,
      // provided the folder is the same.
      const id = here?.id ?? (agent?.effect?.folder === folder ? agent.effect.id : undefined)
      // Without an id there is nothing to open, so the folder is left out of the links and the
      // summary alike.
      if (!id) continue
      folders.push(folder)
      // Two folders may lead to the same id; the first one names the link. Without an installed
      // entry the name is the last part of the path, `Glow` for `Effects/Light/Glow`.
      if (!effects.has(id))
        effects.set(id, { id, name: here?.name ?? folder.slice(folder.lastIndexOf('/') + 1) })
    }
    return { effects: [...effects.values()], folders }
  }, [agent, installed])
}

/**
 * The name found for an effect is handed to `wordsOf` together with its id, and the result goes
 * into the button's label.
 */
function EffectLinks({ effects }: { effects: readonly MadeEffect[] }) {
  const { agent } = useStrings()
  const wordsOf = useEffectWords()
  return (
    <div className="flex flex-wrap gap-2">
      {effects.map(({ id, name }) => (
        <Button
          key={id}
          size="sm"
          variant="outline"
          data-ui-id="chat-open-effect"
          onClick={() => showPack(id)}
          className="min-w-0 max-w-full shrink"
        >
          <span className="truncate">{agent.openEffect(wordsOf(id, name))}</span>
          <ArrowUpRight />
        </Button>
      ))}
    </div>
  )
}

/** The answer under the message that is being answered. */
export function LiveAnswer(props: { talk: Thread; message: number; asks: readonly CommandAsk[] }) {
  const { talk, message, asks } = props
  const live = talk.use(state => state.live)
  // Splits the asks of this run into those that belong to a row of the process and those that have
  // no row yet. Asks of other runs are dropped first, so they cannot appear under this answer.
  const { ofRow, alone } = useMemo(
    () =>
      pairAsks(
        live?.view.process ?? [],
        asks.filter(({ run }) => run === live?.run),
      ),
    [live, asks],
  )
  // The thread has one live answer, and this component may stand under another message. The return
  // comes after the hooks, whose order must stay the same on each render.
  if (live?.message !== message) return null
  const { view, facts, run } = live
  // Nothing has come yet, so no empty answer is drawn. A lone ask is enough to show one, since it
  // may be what the run waits for.
  if (view.process.length === 0 && !view.answer && alone.length === 0) return null
  return (
    <div data-ui-id="chat-live">
      <ChatAnswer>
        <Process rows={view.process} facts={facts} run={run} asks={ofRow} live={!view.answer} />
        {alone.map(ask => (
          <StepRow key={ask.task} row={rowOf(ask)} facts={facts} run={run} ask={ask} />
        ))}
        {view.answer && <Paragraph uiId="chat-live-answer" text={view.answer} />}
      </ChatAnswer>
    </div>
  )
}

/** A command may ask before the turn tells of it. */
const rowOf = ({ task, command }: CommandAsk): TurnRow => ({
  id: task,
  kind: 'step',
  title: '',
  summary: command,
  step: { kind: 'run', count: 1, tool: 'run_command', status: 'running' },
})

/** Under a message that failed after something was changed. */
export function FailedFacts({ message }: { message: ChatMessage }) {
  const t = useStrings()
  // A failed message may lack agent facts; the empty object stands for no changes.
  const { agent = {}, undone, credits } = message
  const made = useMadeEffects(agent)
  // Leaves out what is empty, such as an undone summary or a cost of 0, so the separator never
  // stands beside a blank.
  const facts = [!undone && summaryOf(t, agent, made.folders), credits && t.creditsUsed(credits)].filter(
    Boolean,
  )
  return (
    <div className="flex items-center justify-between gap-2">
      {undone && <UndoneLine agent={agent} />}
      <span data-ui-id="chat-reply-cost" className="ml-auto text-muted-foreground text-xs tabular-nums">
        {facts.join(' · ')}
      </span>
    </div>
  )
}

/** An earlier try of the same message; it is read only while it is open. */
export function TryProcess({ run }: { run: string }) {
  const { runs } = useStrings()
  const [isOpen, setOpen] = useState(false)
  // Null while the fold is closed means that no run is asked for.
  const { session, missing } = useRunSession(isOpen ? run : null)
  // True for a run that is missing or that loaded with neither steps nor an answer. While it loads
  // this stays false, so the fold does not claim too early that there is nothing.
  const isEmpty = missing || (session && session.view.process.length === 0 && !session.view.answer)
  return (
    <ChatFold title={runs.tryProcess} uiId="chat-try-toggle" open={isOpen} onToggle={() => setOpen(!isOpen)}>
      <div className="flex flex-col gap-3">
        {session && <Process rows={session.view.process} facts={session.facts} run={session.pictures} />}
        {session?.view.answer && <Paragraph text={session.view.answer} />}
        {isEmpty && <p className={CHAT_META}>{runs.noProcess}</p>}
      </div>
    </ChatFold>
  )
}

/**
 * Used when the facts of an answer are marked as cut. The process from the message shows at once
 * and gives way to the whole one when the session of the run is there; if it never comes, the
 * fallback stays.
 */
function WholeProcess({ run, fallback }: { run: string; fallback: ReactNode }) {
  const { session } = useRunSession(run)
  if (!session) return fallback
  return <Process rows={session.view.process} facts={session.facts} run={session.pictures} />
}
