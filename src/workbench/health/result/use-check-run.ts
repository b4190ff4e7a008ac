// Runs the checks of a screen when it is shown, when its subject changes and when the user asks again. Each result
// is handed on as it arrives; until then the one of the last run stays.

import { useEffect, useEffectEvent, useRef, useState } from 'react'

export interface CheckRun<Results> {
  readonly results: Partial<Results>
  start(): Promise<void>
}

/** `run` yields results one by one. A run that is no longer the newest ends at its next result. */
export function useCheckRun<Results extends object>(
  subject: string,
  run: () => AsyncGenerator<Partial<Results>>,
): CheckRun<Results> {
  const newestRun = useRef(0)
  const [results, setResults] = useState<Partial<Results>>({})

  async function start(): Promise<void> {
    const thisRun = ++newestRun.current
    for await (const arrived of run()) {
      if (thisRun !== newestRun.current) return
      setResults((before) => ({ ...before, ...arrived }))
    }
  }

  const startFirst = useEffectEvent(start)
  const stop = useEffectEvent(() => void newestRun.current++)
  useEffect(() => {
    void startFirst()
    return () => stop()
  }, [subject])

  return { results, start }
}
