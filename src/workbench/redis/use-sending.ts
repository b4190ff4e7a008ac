import { useState } from 'react'
import { errorText } from '../../shared/errors/error-text'

export interface Sending {
  readonly isBusy: boolean
  readonly error: string | null // why the last one failed
  /** Resolves to whether it worked. */
  send(work: () => Promise<unknown>): Promise<boolean>
  clearError(): void
}

/** For a form or a dialog that waits for the server before it closes. */
export function useSending(): Sending {
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  return {
    isBusy,
    error,
    clearError: () => setError(null),
    async send(work) {
      setBusy(true)
      setError(null)
      try {
        await work()
        return true
      } catch (failure) {
        setError(errorText(failure))
        return false
      } finally {
        setBusy(false)
      }
    },
  }
}
