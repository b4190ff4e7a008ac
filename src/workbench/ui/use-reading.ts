// Something that a view reads from a server when it is shown, and again when the user asks. It never polls.

import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { errorText } from '../../shared/errors/error-text'

export interface Reading<Data> {
  readonly data: Data | null // what was read last, also while and after a later reading fails
  readonly readAt: number | null
  readonly error: string | null
  readonly isLoading: boolean
  reload(): Promise<void>
}

interface Outcome<Data> {
  readonly subject: string | null
  readonly data: Data | null
  readonly readAt: number | null
  readonly error: string | null
}

/** `subject` names what is read. Null while there is nothing to read. */
export function useReading<Data>(subject: string | null, read: () => Promise<Data>): Reading<Data> {
  const [outcome, setOutcome] = useState<Outcome<Data>>(nothing(subject))
  const [isLoading, setLoading] = useState(subject !== null)
  const newest = useRef(0)

  async function reload(): Promise<void> {
    const load = ++newest.current
    if (subject === null) return setLoading(false)
    const settle = (change: (before: Outcome<Data>) => Outcome<Data>) => {
      if (load !== newest.current) return
      setOutcome((before) => change(before.subject === subject ? before : nothing(subject)))
      setLoading(false)
    }
    setLoading(true)
    setOutcome((before) => ({ ...before, error: null }))
    try {
      const data = await read()
      settle(() => ({ subject, data, readAt: Date.now(), error: null }))
    } catch (failure) {
      settle((before) => ({ ...before, error: errorText(failure).replace(/^error:\s*/i, '') }))
    }
  }

  const readFirst = useEffectEvent(reload)
  useEffect(() => void readFirst(), [subject])
  // What belongs to the subject before this one is never shown under the new name.
  const { data, readAt, error } = outcome.subject === subject ? outcome : nothing<Data>(subject)
  return { data, readAt, error, isLoading, reload }
}

function nothing<Data>(subject: string | null): Outcome<Data> {
  return { subject, data: null, readAt: null, error: null }
}
