import { useCallback, useEffect, useState } from 'react'
import type { StatusNote } from './entity-actions'

const SHOWN_MS = 2_500
const ERROR_SHOWN_MS = 6_000

/** The last message of the tree's actions, for as long as it takes to read. */
export function useStatusNote(): [StatusNote | null, (note: StatusNote) => void] {
  const [note, setNote] = useState<StatusNote | null>(null)
  useEffect(() => {
    if (!note) return
    const timer = setTimeout(() => setNote(null), note.error ? ERROR_SHOWN_MS : SHOWN_MS)
    return () => clearTimeout(timer)
  }, [note])
  return [note, useCallback((next) => setNote({ ...next }), [])]
}
