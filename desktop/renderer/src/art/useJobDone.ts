import { useEffect, useRef, useState } from 'react'
import { ovenLit, putOutOven } from '../state/projectMarks'

const CHEER_MS = 3000

/**
 * Tells how a finished project greets the member: with a cheer for who watched it, else with a notice that stays
 * until it is closed. Only work that was started here is greeted at all. `finished` is null until it is known.
 */
export function useJobDone(
  id: string,
  finished: boolean | null,
  inPlace = true,
): [shown: boolean, clear: () => void, cheer: boolean] {
  const [shown, setShown] = useState(false)
  const [cheer, setCheer] = useState(false)
  const sawWork = useRef(false)

  useEffect(() => {
    if (finished === null || !ovenLit(id)) return
    if (!finished) {
      sawWork.current = true
    } else if (inPlace && sawWork.current && document.visibilityState === 'visible') {
      putOutOven(id)
      setCheer(true)
    } else setShown(true)
  }, [id, finished, inPlace])

  useEffect(() => {
    if (!cheer) return
    const timer = setTimeout(setCheer, CHEER_MS, false)
    return () => clearTimeout(timer)
  }, [cheer])

  function clear() {
    putOutOven(id)
    setShown(false)
  }
  return [shown, clear, cheer]
}
