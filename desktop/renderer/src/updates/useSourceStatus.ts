import { useEffect, useRef, useState } from 'react'
import type { SelfBuildState } from '../../../bridge/updates'
import { bridge } from '../state/bridge'

const POLL_MS = 30_000
const RUNNING_POLL_MS = 2000
const NOTHING: SelfBuildState = {
  notice: null,
  running: false,
  changes: [],
  server: null,
  step: null,
  error: null,
}

/** What waits to be built or deployed from the source of a developer's own copy, and the way to start that. */
export function useSourceStatus(): { source: SelfBuildState; run: () => void } {
  const [source, setSource] = useState(NOTHING)
  const [isPressed, setPressed] = useState(false)
  const ask = useRef(async () => {})
  useEffect(() => {
    let isOpen = true
    let timer: ReturnType<typeof setTimeout> | undefined
    ask.current = async () => {
      const answer = await bridge()
        .sourceUpdateStatus()
        .catch(() => null)
      if (!isOpen) return
      if (answer) setSource(answer)
      clearTimeout(timer)
      timer = setTimeout(() => void ask.current(), answer?.running ? RUNNING_POLL_MS : POLL_MS)
    }
    void ask.current()
    const stop = bridge().onUpdateChanged(() => void ask.current()) // the menu can start it too
    return () => {
      isOpen = false
      clearTimeout(timer)
      stop()
    }
  }, [])

  async function run() {
    setPressed(true)
    await bridge()
      .runSourceUpdate()
      .catch(() => {}) // the state tells
    // Short work may be over by now: the next poll would never have seen it run.
    await ask.current()
    setPressed(false)
  }
  return { source: isPressed ? { ...source, running: true } : source, run: () => void run() }
}
