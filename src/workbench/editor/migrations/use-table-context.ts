/*
 * Polls the server about the given tables, and waits ten seconds after each answer, so reads of
 * one list never overlap.
 */
import { useEffect, useState } from 'react'
import { readTableContext, type TableContext } from './table-context'

const AGAIN_AFTER_MS = 10_000

/** Size and use of the tables, kept up to date while somebody looks at them. */
export function useTableContext(tables: readonly string[]): ReadonlyMap<string, TableContext> {
  const [context, setContext] = useState<ReadonlyMap<string, TableContext>>(new Map())
  // A caller may pass a new array at each render; compared as text, equal names do not restart the
  // polling.
  const key = JSON.stringify(tables)
  useEffect(() => {
    const names = JSON.parse(key) as string[]
    if (names.length === 0) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isWanted = true
    async function read() {
      const answer = await readTableContext(names)
      // Otherwise an answer after the cleanup would start a timer that nothing clears.
      if (!isWanted) return
      setContext(answer)
      timer = setTimeout(() => void read(), AGAIN_AFTER_MS)
    }
    void read()
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [key])
  return context
}
