// The member's choice of AI for each kind of work.
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { keepPick, resolvePick, storedPick } from '../../../../kits/ai-api/aiPick'
import type { AiChoices, AiKind, AiPick } from '../../../../shared/server/aiChoices'
import { pathTo } from '../../../../shared/server/pathTo'
import { api } from '../state/api'
import { useStore } from '../state/appState'

const storeKey = (kind: AiKind) => (kind === 'chat' ? 'lumaquill.chatAi' : `lumaquill.runAi.${kind}`)

const picks = new Map<AiKind, AiPick | null>()
const listeners = new Set<() => void>()
const subscribe = (listener: () => void) => {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** What the member chose, whether or not the server still offers it. Null leaves the choice to the server. */
export function storedAi(kind: AiKind): AiPick | null {
  if (!picks.has(kind)) picks.set(kind, storedPick(storeKey(kind)))
  return picks.get(kind)!
}

function chooseAi(kind: AiKind, pick: AiPick) {
  keepPick(storeKey(kind), pick)
  picks.set(kind, pick)
  for (const listener of [...listeners]) listener()
}

export function useChatAi(kind: AiKind = 'chat') {
  const localAi = useStore(state => state.member?.localAi === true)
  const offline = useStore(state => state.offline)
  const [choices, setChoices] = useState<AiChoices | null>(null)
  const pick = useSyncExternalStore(subscribe, () => storedAi(kind))

  // biome-ignore lint/correctness/useExhaustiveDependencies: what is offered depends on local AI and a reachable server
  useEffect(() => {
    let live = true
    api('GET', kind === 'chat' ? '/api/chat/ai' : pathTo('/api/chat/ai', { kind }))
      .then(answer => live && Array.isArray(answer.providers) && setChoices(answer as AiChoices))
      .catch(() => {})
    return () => {
      live = false
    }
  }, [kind, localAi, offline])

  const ai = useMemo(() => choices && resolvePick(choices, pick), [choices, pick])
  return { choices, ai, setAi: (next: AiPick) => chooseAi(kind, next) }
}
