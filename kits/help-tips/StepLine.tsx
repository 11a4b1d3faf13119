// One numbered step: the words to press, how far the member is, and a note where something can't be shown.
import { Check, TriangleAlert } from 'lucide-react'
import { type RefObject, useEffect, useRef } from 'react'
import { cn } from '../cn'
import { followNext, followStep, soughtStore } from './followStep'
import type { GuideLine } from './guideMarkdown'
import { lineDone, markKey, stepTargets } from './guideSteps'
import { type GuideDoc, guideStore, isDoneIn, markOf, nextStepStore, setMark } from './guideStore'
import { useHelpHost } from './helpHost'
import { FOCUS } from './look'
import { useStore } from './store'

/**
 * Draws the marks that followStep sets and starts it again on a press or on a request. Nothing
 * about the progress is kept here, so the step looks the same after it was unmounted.
 */
export function StepLine(props: { doc: GuideDoc; line: GuideLine; number: number; isNext: boolean }) {
  const { doc, line, number, isNext } = props
  const host = useHelpHost()
  const state = useStore(guideStore)
  const sought = useStore(soughtStore)
  const next = useStore(nextStepStore)
  const item = useRef<HTMLLIElement>(null)
  useEffect(() => {
    // Runs when the step becomes the next one, and also when it is first drawn as such, so a
    // reopened guide shows where the member stopped.
    if (isNext) bringIntoView(item)
  }, [isNext])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each request counts once, whatever the line shows
  useEffect(() => {
    // Every step hears each request, and only the one it names answers. Requests are compared as
    // objects: a new one for the same line counts again, while a change of marks alone does not
    // run this.
    if (next?.doc !== doc.id || next.line !== line.line) return
    bringIntoView(item)
    followNext({ doc, line, host })
  }, [next])

  // The links that count for this step. Their index is the place among all pieces, so a line of
  // text, link, text, link has targets with the indexes 1 and 3.
  const targets = stepTargets(line)
  const isDone = lineDone(line, isDoneIn(state, doc.id))
  // The first word of the step that carries this mark, or undefined.
  const marked = (mark: 'waiting' | 'missing') =>
    targets.find(({ index }) => markOf(state, doc.id, markKey(line.line, index)) === mark)
  // Missing goes before waiting, both in the badge and in the note, so a step shows one note at a
  // time. A finished step shows the tick whatever else is marked.
  const missing = marked('missing')
  return (
    <li
      ref={item}
      data-ai-location="guideStep"
      data-ai-instance={`${doc.id}:${line.line}`}
      className="flex gap-2 py-1"
    >
      <span
        className={cn(
          'mt-px flex size-4.5 shrink-0 items-center justify-center rounded-full text-[11px] [&_svg]:size-3',
          isDone
            ? 'bg-success text-white dark:text-black'
            : missing
              ? 'bg-warning/20 text-warning'
              : 'bg-foreground/8 text-muted-foreground',
        )}
      >
        {isDone ? <Check /> : missing ? <TriangleAlert /> : number}
      </span>
      <div className={cn('min-w-0 flex-1', isDone && 'text-muted-foreground')}>
        {line.pieces.map((piece, index) => {
          if (piece.kind === 'text') return <span key={index}>{piece.text}</span>
          // followStep counts targets, not pieces, so the index has to be translated: in such a
          // line piece 3 is position 1.
          const position = targets.findIndex(target => target.index === index)
          // A link that is no target leads nowhere from here and is drawn as plain text.
          if (position < 0) return <span key={index}>{piece.label}</span>
          const key = markKey(line.line, index)
          const mark = markOf(state, doc.id, key)
          return (
            <button
              key={index}
              type="button"
              data-ui-id="guide-step-link"
              data-ai-instance={`${doc.id}:${key}`}
              onClick={() => void followStep({ doc, line, host }, position)}
              className={cn(
                'rounded text-left',
                FOCUS,
                mark === 'done'
                  ? 'text-muted-foreground'
                  : cn('underline underline-offset-2', mark === 'missing' ? 'text-warning' : 'text-brand'),
                sought?.doc === doc.id && sought.key === key && 'bg-brand/15',
              )}
            >
              {mark === 'done' && '✓ '}
              {piece.label}
            </button>
          )
        })}
        <Note
          doc={doc}
          line={line}
          mark={missing ? 'missing' : 'waiting'}
          target={missing ?? marked('waiting')}
        />
      </div>
    </li>
  )
}

/**
 * With 'nearest' a step that is already in full view does not move, and others scroll only as far
 * as needed.
 */
const bringIntoView = (item: RefObject<HTMLElement | null>) =>
  item.current?.scrollIntoView({ block: 'nearest' })

/**
 * The button means two things. For a missing control it marks the word as done, so the guide no
 * longer stops at it; for a waiting one it only takes the mark away, and the word remains to be
 * done.
 */
function Note(props: {
  doc: GuideDoc
  line: GuideLine
  mark: 'waiting' | 'missing'
  target: { index: number; label: string } | undefined
}) {
  const { doc, line, mark, target } = props
  const { words } = useHelpHost()
  if (!target) return null
  const isMissing = mark === 'missing'
  return (
    <p role="status" className="mt-1 text-muted-foreground text-xs">
      {words[mark](target.label)}{' '}
      <button
        type="button"
        data-ui-id={isMissing ? 'guide-skip' : 'guide-got-it'}
        onClick={() => setMark(doc.id, markKey(line.line, target.index), isMissing ? 'done' : null)}
        className={cn('rounded font-medium text-foreground underline underline-offset-2', FOCUS)}
      >
        {isMissing ? words.skip : words.gotIt}
      </button>
    </p>
  )
}
