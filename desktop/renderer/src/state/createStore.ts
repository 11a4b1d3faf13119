// A value that the whole page shares, with the components that follow it. Its state is replaced, never changed in
// place, and is current before any listener hears of it.
import { useSyncExternalStore } from 'react'

export type Store<State> = {
  get(): State
  /** Merges the fields over the state. Listeners are left alone when no field changes. */
  set(change: Partial<State> | ((state: State) => Partial<State>)): void
  /** Answers the way to stop listening. */
  subscribe(listener: () => void): () => void
  listeners: Set<() => void>
  /** The whole state, or the part that `select` picks: the component redraws only when that part changes. */
  use(): State
  use<Part>(select: (state: State) => Part): Part
}

export function createStore<State extends object>(initial: State): Store<State> {
  let state = initial
  const listeners = new Set<() => void>()
  const get = () => state
  const subscribe = (listener: () => void) => {
    listeners.add(listener)
    return () => {
      listeners.delete(listener)
    }
  }

  return {
    get,
    set(change) {
      const patch = typeof change === 'function' ? change(state) : change
      const next = { ...state, ...patch }
      if ((Object.keys(patch) as (keyof State)[]).every(key => Object.is(next[key], state[key]))) return
      state = next
      for (const listener of [...listeners]) listener()
    },
    subscribe,
    listeners,
    use: <Part>(select: (state: State) => Part | State = state => state) =>
      useSyncExternalStore(subscribe, () => select(state)) as Part & State,
  }
}
