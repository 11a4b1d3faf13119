import { type RefObject, useEffect, useLayoutEffect, useState } from 'react'

/** Rows are drawn in steps of about this height, and one step beyond both edges: scrolling draws anew only now and then. */
const STEP_PX = 224

/** The rows that a long list has to draw: only those near the part in sight. */
export function useVisibleRows(
  box: RefObject<HTMLElement | null>,
  {
    count,
    rowPx,
    shown,
  }: { count: number; rowPx: number /** Is scrolled into sight when it changes. */; shown: number },
) {
  const step = Math.ceil(STEP_PX / rowPx)
  const [firstStep, setFirstStep] = useState(0)
  const [steps, setSteps] = useState(6)

  useEffect(() => {
    const list = box.current!
    const follow = () => {
      if (list.clientHeight === 0) return // hidden behind an opened file, to come back as it was
      setFirstStep(Math.floor(list.scrollTop / rowPx / step))
      setSteps(Math.ceil(list.clientHeight / rowPx / step) + 1)
    }
    follow()
    const observer = new ResizeObserver(follow)
    observer.observe(list)
    list.addEventListener('scroll', follow, { passive: true })
    return () => {
      observer.disconnect()
      list.removeEventListener('scroll', follow)
    }
  }, [box, rowPx, step])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a row that moves elsewhere is not followed
  useLayoutEffect(() => {
    const list = box.current!
    if (shown < 0) return
    const top = shown * rowPx
    // The head of a list covers one row's height.
    if (top < list.scrollTop) list.scrollTop = top
    else if (top + 2 * rowPx > list.scrollTop + list.clientHeight)
      list.scrollTop = top + 2 * rowPx - list.clientHeight
  }, [shown < 0 ? -1 : shown])

  const first = Math.max(0, Math.min((firstStep - 1) * step, count - 1))
  const end = Math.min(count, (firstStep + steps + 1) * step)
  return { first, end, beforePx: first * rowPx, afterPx: Math.max(0, count - end) * rowPx }
}
