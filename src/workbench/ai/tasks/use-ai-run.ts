// Runs one question to the assistant for a screen, and says how far it is. Asking again, or leaving the
// screen, stops the question before.

import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'

export type AiRun<Result> =
  | { readonly state: 'idle' | 'loading' }
  | { readonly state: 'done'; readonly result: Result }
  | { readonly state: 'failed'; readonly message: string }

export function useAiRun<Result>() {
  const [run, setRun] = useState<AiRun<Result>>({ state: 'idle' })
  const newest = useRef<AbortController>(undefined)
  useEffect(() => () => newest.current?.abort(), [])

  async function start(work: (signal: AbortSignal) => Promise<Result>): Promise<void> {
    newest.current?.abort()
    const { signal } = (newest.current = new AbortController())
    setRun({ state: 'loading' })
    try {
      const result = await work(signal)
      if (!signal.aborted) setRun({ state: 'done', result })
    } catch (error) {
      if (!signal.aborted) setRun({ state: 'failed', message: errorText(error) })
    }
  }

  function reset(): void {
    newest.current?.abort()
    setRun({ state: 'idle' })
  }

  return { run, start, reset }
}
