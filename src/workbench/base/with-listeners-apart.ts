// Keeps a store's listeners apart: one that fails is reported as an uncaught error, while the others still run and
// the code that made the change goes on. Otherwise a failure in one screen could leave a query running for ever.

import type { StateCreator } from 'zustand'

export function withListenersApart<State>(create: StateCreator<State>): StateCreator<State> {
  return (set, get, store) => {
    const { subscribe } = store
    store.subscribe = (listener) =>
      subscribe((state, previous) => {
        try {
          listener(state, previous)
        } catch (error) {
          queueMicrotask(() => {
            throw error
          })
        }
      })
    return create(set, get, store)
  }
}
