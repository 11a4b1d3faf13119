// A value that several parts of the guides share, with the components that follow it.
import { useSyncExternalStore } from 'react'

export type Store<Value> = {
  get(): Value
  set(next: Value | ((old: Value) => Value)): void
  /** Answers the way to stop listening. */
  subscribe(listener: () => void): () => void
}

export function createStore<Value>(initial: Value): Store<Value> {
  let value = initial
  const listeners = new Set<() => void>()
  return {
    get: () => value,
    set(next) {
      const now = typeof next === 'function' ? (next as (old: Value) => Value)(value) : next
      if (Object.is(now, value)) return
      value = now
      for (const listener of [...listeners]) listener()
    },
    subscribe(listener) {
      listeners.add(listener)
      return () => {
        listeners.delete(listener)
      }
    },
  }
}

/** The whole value, or the part that `select` picks: the component redraws only when that part changes. */
export function useStore<Value>(store: Store<Value>): Value
export function useStore<Value, Part>(store: Store<Value>, select: (value: Value) => Part): Part
export function useStore<Value>(store: Store<Value>, select: (value: Value) => unknown = value => value) {
  return useSyncExternalStore(store.subscribe, () => select(store.get()))
}
