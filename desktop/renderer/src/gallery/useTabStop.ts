// Tab stops at one of the cards, and the arrows lead to the others: what stands beside hundreds of them stays near.
import { type RefObject, useEffect, useState } from 'react'
import { keyboardPlace, returnKeyboard } from '../components/ui/keyboardPlace'

/** What has the keyboard in the gallery and can go from it. */
const GOES = '[data-card], [data-ui-id=gallery-pick-actions], [data-ui-id=gallery-effect-column]'

export function useTabStop(
  area: RefObject<HTMLElement | null>,
  ids: readonly string[],
  openId: string | null,
) {
  const [last, setLast] = useState<{ id: string; index: number } | null>(null)
  const wanted = last?.id ?? openId
  const stop =
    wanted !== null && ids.includes(wanted) ? wanted : ids[Math.min(last?.index ?? 0, ids.length - 1)]

  // A card that goes leaves the keyboard to its neighbour.
  useEffect(() => {
    const gone = keyboardPlace()
    if (gone && !gone.isConnected && gone.closest(GOES))
      returnKeyboard(area.current?.querySelector<HTMLElement>('[data-card][tabindex="0"]'))
  })

  return {
    stop,
    onFocus({ target }: { target: Element }) {
      const id = target.closest<HTMLElement>('[data-card]')?.dataset.card
      if (id !== undefined && id !== last?.id) setLast({ id, index: ids.indexOf(id) })
    },
  }
}
