import { useEffect, useState } from 'react'
import type { SettingsShape } from '../../shared/settings/settings-shape'
import { SETTINGS_TOAST } from '../store/settings-slice'
import { useSession } from '../store/use-session'
import { useUpdateToasts } from '../store/use-update-toasts'

export type SettingKey = keyof SettingsShape
export type SettingValue<Key extends SettingKey> = SettingsShape[Key]

/** One setting for its control, which shows a new value once it is stored. */
export function useSetting<Key extends SettingKey>(key: Key) {
  const value = useSession((session) => session.settings[key])
  const [error, saving] = useSaving()
  const change = (changed: SettingValue<Key>) =>
    saving(useSession.getState().updateSettings({ [key]: changed }))
  return { value, change, error }
}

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
