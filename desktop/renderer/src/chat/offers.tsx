// What a screen offers to have done by one press beside the chat, for as long as it is on show.
import { Eraser, LoaderCircle, type LucideIcon, Sparkles } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { toast } from 'sonner'
import { cn } from '../../../../kits/cn'
import { useChatAi } from '../ai/chatAi'
import { Button } from '../components/ui/button'
import { useStore } from '../state/appState'
import { createStore } from '../state/createStore'
import { useProject } from '../state/projects'
import { useFailureOf, useStrings } from '../words/useStrings'
import { projectScope, sendToChat } from './scopes'

/**
 * `busy` both shows the spinner and blocks the press; `title` is part of the option's text.
 */
export type EraseOffer = { project: string; title: string; busy: boolean; run: () => void }
type IdeaOffer = { project: string; ideas: string }

/**
 * There is one slot per kind, shared by the whole page. Mount one offering component of each kind
 * at a time: whichever goes away empties the slot for both.
 */
const offers = createStore<{ erase: EraseOffer | null; ideas: IdeaOffer | null }>({
  erase: null,
  ideas: null,
})

/** Leaves the current element out of its picture. */
export function OfferErase({ offer }: { offer: EraseOffer | null }) {
  // Rewritten on every render, so a press reaches the latest `run` although the effect below does
  // not list it as a dependency.
  const newest = useRef(offer)
  newest.current = offer
  const { project, title, busy = false } = offer ?? {}
  useEffect(() => {
    // The option stays the same while the screen redraws, and runs what is newest.
    const run = () => newest.current?.run()
    // An empty project or title counts as no offer.
    offers.set({ erase: project && title ? { project, title, busy, run } : null })
    return () => offers.set({ erase: null })
  }, [project, title, busy])
  return null
}

export function OfferIdeas({ project, ideas }: { project: string; ideas: readonly string[] }) {
  // Joined into one string because effects compare arrays by identity: a new array with the same
  // ideas would set the offer again at each redraw. ['a', 'b'] becomes 'a\nb' and is split again
  // where it is drawn, so an idea must not contain a line break.
  const lines = ideas.join('\n')
  useEffect(() => {
    offers.set({ ideas: lines ? { project, ideas: lines } : null })
    return () => offers.set({ ideas: null })
  }, [project, lines])
  return null
}

/**
 * Null on every tab but the project's, which hides offers even while their screen stays mounted.
 */
const useOpenProjectId = () => useStore(({ tab, project }) => (tab === 'project' ? project : null))

export function EraseOption({ className }: { className?: string }) {
  const { pic } = useStrings()
  const open = useOpenProjectId()
  const offer = offers.use(({ erase }) => erase)
  if (!offer || offer.project !== open) return null
  return (
    <Option
      uiId="pic-erase"
      instance={offer.title}
      icon={Eraser}
      isBusy={offer.busy}
      isDisabled={offer.busy}
      onPress={offer.run}
      className={className}
    >
      {pic.erase(offer.title)}
    </Option>
  )
}

export function IdeaOptions() {
  const t = useStrings()
  const failureOf = useFailureOf()
  const { ai } = useChatAi()
  const open = useOpenProjectId()
  const offer = offers.use(({ ideas }) => ideas)
  // Hooks must run in the same order on each render, so this one comes before the early return and
  // takes an empty id when there is no offer.
  const project = useProject(offer?.project ?? '')
  const [sending, setSending] = useState<string | null>(null)
  if (!offer || !project || offer.project !== open) return null
  async function send(idea: string) {
    // The idea's text marks which option spins; while it is set, all of them are disabled, so one
    // message goes out at a time.
    setSending(idea)
    try {
      // `project` was checked by the return above, but TypeScript does not carry that into a
      // hoisted function.
      await sendToChat(projectScope(project!), idea, ai)
    } catch (error) {
      toast.error(failureOf(error, t.chatFailed))
    } finally {
      // Runs after a failure too, or the options would stay disabled.
      setSending(null)
    }
  }
  return offer.ideas.split('\n').map(idea => (
    <Option
      key={idea}
      uiId="chat-idea"
      icon={Sparkles}
      isBusy={sending === idea}
      isDisabled={sending !== null}
      onPress={() => void send(idea)}
    >
      {idea}
    </Option>
  ))
}

function Option(props: {
  uiId: string
  instance?: string
  icon: LucideIcon
  isBusy: boolean
  isDisabled: boolean
  onPress: () => void
  className?: string
  children: string
}) {
  const { uiId, instance, icon: Icon, isBusy, isDisabled, onPress, className, children } = props
  return (
    <Button
      variant="outline"
      data-ui-id={uiId}
      data-ai-instance={instance}
      disabled={isDisabled}
      title={children}
      onClick={onPress}
      className={cn('h-7 min-w-0 max-w-full shrink rounded-full px-3 font-normal text-[13px]', className)}
    >
      {isBusy ? <LoaderCircle className="animate-spin" /> : <Icon />}
      <span className="truncate">{children}</span>
    </Button>
  )
}
