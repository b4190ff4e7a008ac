import type { SettingsShape } from '../../shared/settings/settings-shape'
import { useSession } from '../store/use-session'
import { useSaving } from './use-saving'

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
