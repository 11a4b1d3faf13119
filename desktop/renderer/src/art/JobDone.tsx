// The end of a project: the notice that greets who comes back to it, and the line under the result.
import { ArrowRight, CircleCheck, CircleDashed } from 'lucide-react'
import { type ReactNode, useEffect, useRef } from 'react'
import { Button } from '../components/ui/button'
import { forPicture, useStrings } from '../words/useStrings'
import { MosaicField } from './MosaicField'
import { DoneMark } from './MosaicMark'
import { MosaicReveal } from './MosaicReveal'

/**
 * Tells that work is finished, in two places. JobDone covers its container with a dialog of
 * finished cards, each uncovered a little after the one before, and closes by its main button or
 * Escape. DoneBadge is the small line that counts made effects against found ones. This limits the
 * cards only; the count in the text comes from the caller.
 */
const SHOWN = 8

export function JobDone(props: {
  count: number
  cards: { id: string; picture: ReactNode }[]
  onClose: () => void
  onOpen?: () => void
  picture?: boolean
}) {
  const { count, cards, onClose, onOpen, picture = false } = props
  const t = useStrings()
  const { kitchen } = picture ? forPicture(t) : t
  const see = useRef<HTMLButtonElement>(null)
  // The key listener below is added once, so it reads the latest onClose from here rather than the
  // one from the first render.
  const close = useRef(onClose)
  useEffect(() => {
    close.current = onClose
  })
  // Runs on mount only, so later renders do not pull the focus back to the main button.
  useEffect(() => {
    see.current?.focus()
    const onKeyDown = ({ key }: KeyboardEvent) => {
      if (key === 'Escape') close.current()
    }
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [])

  const shown = cards.slice(0, SHOWN)
  // Up to four cards are 200 pixels wide, more of them 164. The reveals start 0.16 apart: the
  // first at 0.35, the fourth at 0.83, the eighth at 1.47.
  return (
    <div
      role="dialog"
      aria-modal
      aria-label={kitchen.done}
      data-ui-id="job-done"
      className="absolute inset-0 z-20 overflow-y-auto bg-background motion-safe:animate-[motion-fade_500ms_ease-out]"
    >
      <div className="relative flex min-h-full flex-col items-center justify-center gap-6 p-8">
        <MosaicField />
        <div className="relative flex w-full max-w-3xl flex-wrap justify-center gap-3">
          {shown.map(({ id, picture }, index) => (
            <div
              key={id}
              style={{ width: `min(100%, ${shown.length > 4 ? 164 : 200}px)` }}
              className="relative aspect-video overflow-hidden rounded-lg bg-muted shadow-panel"
            >
              {picture}
              <MosaicReveal delay={0.35 + 0.16 * index} />
            </div>
          ))}
        </div>
        <div className="relative text-center">
          <h2 className="flex items-center justify-center gap-3 font-semibold text-2xl">
            <DoneMark className="size-6" />
            {kitchen.done}
          </h2>
          <p data-ui-id="job-done-count" className="mx-auto mt-2 max-w-xs text-balance text-muted-foreground">
            {kitchen.allOut(count)}
          </p>
        </div>
        <div className="relative flex flex-wrap justify-center gap-2">
          <Button ref={see} variant="brand" size="lg" data-ui-id="job-done-see" onClick={onClose}>
            {kitchen.see}
          </Button>
          {onOpen && (
            <Button variant="outline" size="lg" data-ui-id="job-done-open" onClick={onOpen}>
              {kitchen.openMine}
              <ArrowRight />
            </Button>
          )}
        </div>
      </div>
    </div>
  )
}

/** How many of the found effects are made. */
export function DoneBadge({ made, count }: { made: number; count: number }) {
  const { kitchen } = useStrings()
  // Without this, none made of none found would count as done.
  if (count === 0) return null
  const isDone = made === count
  // The key changes only when the badge turns done or back, so it is mounted anew then; going from
  // 2 to 3 of 5 keeps the same element.
  return (
    <div
      key={isDone ? 'done' : 'open'}
      data-ui-id="done-badge"
      className="motion-in flex items-center gap-2.5 text-muted-foreground"
    >
      {isDone ? (
        <DoneMark />
      ) : made > 0 ? (
        <CircleCheck aria-hidden className="size-4 text-brand" />
      ) : (
        <CircleDashed aria-hidden className="size-4" />
      )}
      <span>
        {isDone && <span className="block font-medium text-foreground">{kitchen.done}</span>}
        {isDone
          ? kitchen.allExtracted(count)
          : made > 0
            ? kitchen.someExtracted(made, count)
            : kitchen.found(count)}
      </span>
    </div>
  )
}
