import { useEffect, useState } from 'react'
import type { CommandAsk } from '../../../bridge/agent'
import { bridge } from '../state/bridge'

/** The commands that wait for the member's word. */
export function useAgentAsks(): readonly CommandAsk[] {
  const [asks, setAsks] = useState<readonly CommandAsk[]>([])
  useEffect(() => {
    let isPushed = false
    const stop = bridge().onAgentAsks(list => {
      isPushed = true
      setAsks(list)
    })
    bridge()
      .agentAsks()
      .then(list => !isPushed && setAsks(list))
      .catch(() => {}) // the next change brings the list
    return stop
  }, [])
  return asks
}
