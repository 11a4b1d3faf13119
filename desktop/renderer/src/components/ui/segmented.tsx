/*
 * Draws a radio group as a row of buttons, with a thumb that slides behind the chosen one. The
 * parent owns the value: clicks and arrow keys call onChange, and the choice moves when the new
 * value comes back as a prop. After a render the button marked aria-checked is measured and its
 * box kept in state, from which the thumb is drawn. A resize of the group measures again without a
 * render.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { cn } from '../../../../../kits/cn'

export type SegmentedOption<Id extends string = string> = {
  id: Id
  label: string
  /** Shown instead of the label, which then names the option. */
  icon?: ReactNode
  /** A count, for example. */
  detail?: string | number
  /**
   * Without it the button is named after the group: uiId 'size' and id 'big' give 'size-big'.
   */
  uiId?: string
}

type Thumb = { x: number; y: number; w: number; h: number }
/**
 * A missing thumb reads as undefined on every side, so null and undefined count as the same.
 */
const sameThumb = (a: Thumb | null, b: Thumb | null | undefined) =>
  a?.x === b?.x && a?.y === b?.y && a?.w === b?.w && a?.h === b?.h

const STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }

export function Segmented<Id extends string>(props: {
  value: Id | null | undefined
  options: SegmentedOption<Id>[]
  onChange: (id: Id) => void
  label: string
  uiId: string
  size?: 'default' | 'sm'
  className?: string
}) {
  const { value, options, onChange, label, uiId, size = 'default', className } = props
  const group = useRef<HTMLDivElement>(null)
  const [thumb, setThumb] = useState<Thumb | null>(null)
  // It is -1 when the value is empty or not among the options. Then there is no thumb, and every
  // button can be reached with Tab; otherwise just the chosen one can.
  const chosenIndex = options.findIndex(({ id }) => id === value)

  function placeThumb() {
    const chosen = group.current?.querySelector<HTMLElement>('[aria-checked=true]')
    // Offsets count from the group, because it is positioned; the thumb starts at its top left
    // corner and is shifted by the same numbers.
    const next = chosen && {
      x: chosen.offsetLeft,
      y: chosen.offsetTop,
      w: chosen.offsetWidth,
      h: chosen.offsetHeight,
    }
    // Handing back the old object lets React stop here. The layout effect runs after every render,
    // so a new object each time would render without end.
    setThumb(now => (sameThumb(now, next) ? now : (next ?? null)))
  }
  // No dependency list, as new labels, icons or counts can move the chosen button too. It runs
  // before the browser paints, so the thumb is not seen in its old place first.
  useLayoutEffect(placeThumb)
  // biome-ignore lint/correctness/useExhaustiveDependencies: it reads nothing but the page
  useEffect(() => {
    const observer = new ResizeObserver(placeThumb)
    observer.observe(group.current!)
    return () => observer.disconnect()
  }, [])

  function step(event: KeyboardEvent) {
    const by = STEPS[event.key]
    if (by === undefined) return
    // Keeps the arrow key from scrolling the page as well.
    event.preventDefault()
    event.stopPropagation()
    // The length is added because % keeps a minus sign in JavaScript. With three options, left
    // from the first gives (0 - 1 + 3) % 3 = 2, and right from the last gives (2 + 1 + 3) % 3 = 0.
    const index = (chosenIndex + by + options.length) % options.length
    onChange(options[index]!.id)
    // The buttons stand in the order of the options, so the index fits both. A button with
    // tabIndex -1 can still be focused from code.
    group.current?.querySelectorAll<HTMLElement>('[role=radio]')[index]?.focus()
  }

  return (
    <div
      ref={group}
      role="radiogroup"
      aria-label={label}
      data-ui-id={uiId}
      onKeyDown={step}
      className={cn(
        'relative flex w-fit max-w-full flex-wrap rounded-lg bg-foreground/6 p-0.5 dark:bg-foreground/8',
        className,
      )}
    >
      {thumb && (
        <span
          aria-hidden
          className={cn(
            'absolute top-0 left-0 rounded-md bg-card shadow-sm ring-1 ring-black/4 dark:bg-foreground/15 dark:ring-0',
            'transition-[transform,width,height] duration-(--t-in) ease-(--ease-settle)',
          )}
          style={{ transform: `translate(${thumb.x}px, ${thumb.y}px)`, width: thumb.w, height: thumb.h }}
        />
      )}
      {options.map((option, index) => (
        // biome-ignore lint/a11y/useSemanticElements: an input holds neither an icon nor a count
        <button
          key={option.id}
          type="button"
          role="radio"
          aria-checked={index === chosenIndex}
          aria-label={option.icon ? option.label : undefined}
          title={option.icon ? option.label : undefined}
          data-ui-id={option.uiId ?? `${uiId}-${option.id}`}
          tabIndex={chosenIndex === -1 || index === chosenIndex ? 0 : -1}
          onClick={() => onChange(option.id)}
          className={cn(
            'relative flex h-7 items-center justify-center gap-1.5 whitespace-nowrap rounded-md px-2.5 outline-none',
            'text-muted-foreground transition-colors duration-(--t-press) hover:text-foreground',
            'focus-visible:ring-[3px] focus-visible:ring-ring/50 aria-checked:text-foreground [&_svg]:size-3.5',
            size === 'sm' ? 'text-xs' : 'text-sm',
            option.icon && 'w-8 px-0',
          )}
        >
          {option.icon ?? option.label}
          {option.detail !== undefined && (
            <span className={cn('tabular-nums', index === chosenIndex && 'text-foreground/75')}>
              {option.detail}
            </span>
          )}
        </button>
      ))}
    </div>
  )
}
