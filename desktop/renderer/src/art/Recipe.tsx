/*
 * Shows the progress of work as a list of courses, above it the title of the course under way and
 * a line of text that changes on a timer. The place of `at` in `courses` decides the rest: courses
 * before it are done, that one is under way, later ones come next. The state of a course then sets
 * its mark, its text colour and whether the note appears. The timer's count lives in a child keyed
 * by course, so a new course starts again at its first line.
 */
import { useEffect, useState } from 'react'
import { cn } from '../../../../kits/cn'
import { useStrings } from '../words/useStrings'
import type { Course } from './courses'
import { MosaicMark, type StepState } from './MosaicMark'

const WHISPER_MS = 4600

/** The course under way, with a line that changes every few seconds. */
export function Whisper(props: { course: Course; title?: string; className?: string }) {
  const { course, title, className } = props
  const { courses } = useStrings().kitchen
  return (
    <div data-ui-id="kitchen-words" className={className}>
      <p className="font-medium">{title ?? courses[course]}</p>
      <Lines key={course} course={course} />
    </div>
  )
}

function Lines({ course }: { course: Course }) {
  const { whispers } = useStrings().kitchen
  const [count, setCount] = useState(0)
  // The updater form reads the latest count, so one interval lasts for the whole mount and needs
  // no dependencies.
  useEffect(() => {
    const timer = setInterval(() => setCount(count => count + 1), WHISPER_MS)
    return () => clearInterval(timer)
  }, [])
  // The course `ai` is given no lines, so the title stands alone.
  const lines: string[] = course === 'ai' ? [] : whispers[course]
  if (lines.length === 0) return null
  // The count grows without end and the remainder wraps it: with 3 lines, count 4 shows index 1.
  // As the paragraph's key, a new index remounts it and so replays the fade.
  const index = count % lines.length
  return (
    <p
      key={index}
      className="mt-0.5 min-h-10 text-pretty text-muted-foreground motion-safe:animate-[motion-fade_700ms_ease-out]"
    >
      {lines[index]}
    </p>
  )
}

/** All courses of the work with their marks. Without a course of its own the work waits for the oven. */
export function Recipe(props: { courses: Course[]; at: Course | null; note?: string }) {
  const { courses, at, note } = props
  const { kitchen } = useStrings()
  // Null and a course that is not in the list both give -1, which leaves all courses at `next`.
  const current = at === null ? -1 : courses.indexOf(at)
  const stateOf = (index: number): StepState => {
    if (current < 0 || index > current) return 'next'
    return index === current ? 'now' : 'done'
  }
  return (
    <div data-ui-id="kitchen" className="flex flex-col gap-3">
      <Whisper course={at ?? 'table'} title={at === null ? kitchen.queued : undefined} />
      <ol data-ui-id="kitchen-courses" className="flex flex-col gap-1.5">
        {courses.map((course, index) => {
          const state = stateOf(index)
          return (
            <li
              key={course}
              aria-current={state === 'now' ? 'step' : undefined}
              className={cn(
                'flex items-center gap-2.5 transition-colors duration-500',
                state === 'done' && 'text-muted-foreground',
                state === 'next' && 'text-muted-foreground/60',
              )}
            >
              <MosaicMark state={state} />
              <span className="min-w-0 flex-1 truncate">{kitchen.courses[course]}</span>
              {state === 'now' && note && (
                <span className="text-muted-foreground text-xs tabular-nums">{note}</span>
              )}
            </li>
          )
        })}
      </ol>
    </div>
  )
}
