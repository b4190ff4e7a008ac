// Runs the checks of a screen when it is shown, when its subject changes and when the user asks again. Each result
// is handed on as it arrives; until then the one of the last run stays.

import { useEffect, useEffectEvent, useRef, useState } from 'react'

export interface CheckRun<Results> {
  readonly results: Partial<Results>
  readonly readAt: Date | undefined // when the last complete run began
  start(): Promise<void>
}

/** `run` yields results one by one. A run that is no longer the newest ends at its next result. */
export function useCheckRun<Results extends object>(
  subject: string,
  run: () => AsyncGenerator<Partial<Results>>,
): CheckRun<Results> {
  const newestRun = useRef(0)
  const [results, setResults] = useState<Partial<Results>>({})
  const [readAt, setReadAt] = useState<Date>()

  async function start(): Promise<void> {
    const thisRun = ++newestRun.current
    const begunAt = new Date()
    for await (const arrived of run()) {
      if (thisRun !== newestRun.current) return
      setResults((before) => ({ ...before, ...arrived }))
    }
    if (thisRun === newestRun.current) setReadAt(begunAt)
  }

  const startFirst = useEffectEvent(start)
  const stop = useEffectEvent(() => void newestRun.current++)
  useEffect(() => {
    void startFirst()
    return () => stop()
  }, [subject])

  return { results, readAt, start }
}
