import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../shared/errors/error-text'
import { watchHand } from '../base/hand-rests'
import { useShownError } from '../store/presentation/use-shown-error'
import { NOT_SENT, opensAnother } from '../store/query/opens-another'
import { useSession } from '../store/use-session'

export interface Sending {
  readonly isBusy: boolean
  readonly error: string | null // why the last one failed
  /** Resolves to whether it worked. */
  send(work: () => Promise<unknown>): Promise<boolean>
  clearError(): void
}

/** Sends the request of a form or dialog that waits for the server before it closes. */
export function useSending(): Sending {
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const shownError = useShownError()
  const pressed = useRef<Element | null>(null)
  const handRests = useRef(watchHand())

  // A button that is disabled while it works loses the focus, and the next key would go nowhere.
  useEffect(() => {
    const { activeElement, body } = document
    const isIdle = activeElement === body && handRests.current()
    if (!isBusy && isIdle && pressed.current instanceof HTMLElement) pressed.current.focus()
  }, [isBusy])

  return {
    isBusy,
    error: shownError(error),
    clearError: () => setError(null),
    async send(work) {
      pressed.current = document.activeElement
      handRests.current = watchHand()
      setBusy(true)
      setError(null)
      try {
        if (opensAnother(useSession.getState())) throw new Error(NOT_SENT)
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
