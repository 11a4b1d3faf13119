/*
 * Asks for the update status on mount, on each update event and again by timer, 2 seconds after an
 * answer of 'downloading' and 60 after others; a failed call counts as idle.
 */
import { useEffect, useState } from 'react'
import type { OnlineUpdateStatus } from '../../../bridge/updates'
import { bridge } from '../state/bridge'

const IDLE_POLL_MS = 60_000
const DOWNLOADING_POLL_MS = 2000
const IDLE: OnlineUpdateStatus = { kind: 'idle' }

/** What there is of a newer version. */
export function useUpdateStatus(): OnlineUpdateStatus {
  const [status, setStatus] = useState(IDLE)
  useEffect(() => {
    let isOpen = true
    let timer: ReturnType<typeof setTimeout> | undefined
    async function ask() {
      clearTimeout(timer)
      const answer = await bridge()
        .updateStatus()
        .catch(() => IDLE)
      if (!isOpen) return
      setStatus(answer)
      // Two calls may overlap, and each clears the timer of the one before, so a single chain of
      // polls goes on.
      clearTimeout(timer)
      timer = setTimeout(() => void ask(), answer.kind === 'downloading' ? DOWNLOADING_POLL_MS : IDLE_POLL_MS)
    }
    void ask()
    const stop = bridge().onUpdateChanged(() => void ask())
    return () => {
      isOpen = false
      clearTimeout(timer)
      stop()
    }
  }, [])
  return status
}
