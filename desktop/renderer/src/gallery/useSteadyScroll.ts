// The cards move when an effect opens or closes beside them. The one that the member looks at stays where it is.
import { type RefObject, useLayoutEffect, useRef } from 'react'
import { wantedPicks } from './store'

export type KeptScroll = {
  openId: string | null
  /** What the member left here the last time. */
  back: { top: number; open: string | null }
  onScrolled: (top: number) => void
  /** Takes the function that keeps the open card where it is while the column beside it closes. */
  holder: RefObject<(() => void) | null>
}

export function useSteadyScroll(area: RefObject<HTMLElement | null>, kept: KeptScroll) {
  const { openId, back, onScrolled, holder } = kept
  const firstWanted = useRef(wantedPicks()[0])

  const held = useRef<{ id: string; top: number } | null>(null)
  const cardOfId = (id: string) =>
    area.current?.querySelector<HTMLElement>(`[data-card="${CSS.escape(id)}"]`) ?? null
  const topOf = (card: HTMLElement) =>
    card.getBoundingClientRect().top - area.current!.getBoundingClientRect().top
  const hold = (id: string | null) => {
    const card = id === null ? null : cardOfId(id)
    held.current = card && { id: card.dataset.card!, top: topOf(card) }
  }

  useLayoutEffect(() => {
    holder.current = () => hold(openId)
    return () => {
      holder.current = null
    }
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: only for the pane's first showing
  useLayoutEffect(() => {
    if (back.top > 0) area.current!.scrollTop = back.top
  }, [])
  const settledFor = useRef<string | null | undefined>(undefined)
  useLayoutEffect(() => {
    if (settledFor.current === openId) return
    const first = settledFor.current === undefined
    settledFor.current = openId
    const holding = held.current
    held.current = null
    const heldCard = holding && cardOfId(holding.id)
    if (heldCard) {
      area.current!.scrollTop += topOf(heldCard) - holding.top
      return
    }
    const wanted = openId ?? (first ? firstWanted.current : undefined)
    if (wanted && !(first && back.top > 0 && wanted === back.open)) {
      cardOfId(wanted)?.scrollIntoView({ block: 'nearest' })
    }
  })

  return {
    /** Keeps this card where it is until the next effect has opened or closed. */
    hold,
    onScroll() {
      onScrolled(area.current!.scrollTop)
      if (held.current) hold(held.current.id)
    },
  }
}
