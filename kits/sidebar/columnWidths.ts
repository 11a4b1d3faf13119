// How wide a column may be, and the width that the member chose for it, kept in the page's storage as plain text.
import { useEffect, useState } from 'react'
import { clamp } from './ResizableDivider'
import type { ColumnSize } from './ResizableSidebar'

export function readWidth(storageKey: string): number | null {
  try {
    const width = Number(localStorage.getItem(storageKey))
    return Number.isFinite(width) && width > 0 ? width : null
  } catch {
    return null
  }
}

export function saveWidth(storageKey: string, width: number | null) {
  try {
    if (width === null) localStorage.removeItem(storageKey)
    else localStorage.setItem(storageKey, String(width))
  } catch {
    // The width then holds for as long as the page does.
  }
}

type Limits = { min: number; max: number; containerWidth: number; keep: number }

export const sidebarMax = ({ min, max, containerWidth, keep }: Limits) =>
  containerWidth > 0 ? Math.max(min, Math.min(max, containerWidth - keep)) : max

export function useWindowWidth(): number {
  const [width, setWidth] = useState(() => innerWidth)
  useEffect(() => {
    const read = () => setWidth(innerWidth)
    read()
    addEventListener('resize', read)
    return () => removeEventListener('resize', read)
  }, [])
  return width
}

/** The chosen width outlives a narrow window: only what is shown gives way. */
export function useSidebarSize(
  props: Limits & { storageKey: string; defaultWidth: number | ((windowWidth: number) => number) },
): ColumnSize {
  const { storageKey, min, defaultWidth, containerWidth } = props
  const [chosen, setChosen] = useState(() => readWidth(storageKey))
  const max = sidebarMax(props)
  const wanted = chosen ?? (typeof defaultWidth === 'function' ? defaultWidth(containerWidth) : defaultWidth)
  return {
    width: clamp(wanted, min, max),
    min,
    max,
    set: width => {
      setChosen(width)
      saveWidth(storageKey, width)
    },
  }
}
