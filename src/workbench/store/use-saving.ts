import { useEffect, useState } from 'react'
import { SETTINGS_TOAST } from './settings-slice'
import { useUpdateToasts } from './use-update-toasts'

/** Takes the answer of `updateSettings` or `changeSettings`, and gives the reason when nothing was saved. */
export function useSaving() {
  const [outcome, setOutcome] = useState<{ failure: string | null } | null>(null)
  useEffect(() => {
    // Who reads it below the control need not read it at the corner of the window.
    if (outcome?.failure) useUpdateToasts.getState().dismiss(SETTINGS_TOAST)
  }, [outcome])
  const saving = async (answer: Promise<string | null>) => {
    const failure = await answer
    setOutcome({ failure })
    return failure
  }
  return [outcome?.failure ?? undefined, saving] as const
}
