import { useSyncExternalStore } from 'react'

const wide = () => window.matchMedia('(width >= 1200px)')

/** Whether there is room to spare beside what a table needs. */
export function useWideWindow(): boolean {
  return useSyncExternalStore(watch, () => wide().matches)
}

function watch(onChange: () => void): () => void {
  const query = wide()
  query.addEventListener('change', onChange)
  return () => query.removeEventListener('change', onChange)
}
