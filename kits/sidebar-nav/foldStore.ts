// Which groups of the sidebar are folded. One store for each storage key, shared by all who read that key.
import { useCallback, useSyncExternalStore } from 'react'

export type FoldStore = { list: string[]; listeners: Set<() => void> }

const stores = new Map<string, FoldStore>()

function readFolds(storageKey: string): string[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(storageKey) ?? '[]')
    return Array.isArray(kept) ? kept.filter(id => typeof id === 'string') : []
  } catch {
    return []
  }
}

export function storeOf(storageKey: string): FoldStore {
  const store = stores.get(storageKey) ?? { list: readFolds(storageKey), listeners: new Set() }
  stores.set(storageKey, store)
  return store
}

export function toggleFold(storageKey: string, id: string) {
  const store = storeOf(storageKey)
  store.list = store.list.includes(id) ? store.list.filter(folded => folded !== id) : [...store.list, id]
  try {
    localStorage.setItem(storageKey, JSON.stringify(store.list))
  } catch {
    // The fold then holds for as long as the page does.
  }
  for (const listener of [...store.listeners]) listener()
}

export function useSidebarFold(storageKey: string, id: string): [folded: boolean, toggle: () => void] {
  const subscribe = useCallback(
    (listener: () => void) => {
      const { listeners } = storeOf(storageKey)
      listeners.add(listener)
      return () => {
        listeners.delete(listener)
      }
    },
    [storageKey],
  )
  const folded = useSyncExternalStore(subscribe, () => storeOf(storageKey).list.includes(id))
  const toggle = useCallback(() => toggleFold(storageKey, id), [storageKey, id])
  return [folded, toggle]
}
