import { useEffect, useState } from 'react'
import { SETTINGS_TOAST } from './slices/settings-slice'
import { useUpdateToasts } from './use-update-toasts'

/**
 * Returns why the last change of a setting was not saved, if so, and a function that takes the answer of
 * `updateSettings` or `changeSettings`.
 */
export function useSaving() {
  const [outcome, setOutcome] = useState<{ failure: string | null } | null>(null)
  useEffect(() => {
    // The reason is shown below the control, so the toast is not needed.
    if (outcome?.failure) useUpdateToasts.getState().dismiss(SETTINGS_TOAST)
  }, [outcome])
  const saving = async (answer: Promise<string | null>) => {
    const failure = await answer
    setOutcome({ failure })
    return failure
  }
  return [outcome?.failure ?? undefined, saving] as const
}
