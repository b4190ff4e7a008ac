import type { SettingsShape } from '../../shared/settings/settings-shape'
import { useSession } from '../store/use-session'
import { useSaving } from '../store/use-saving'

export type SettingKey = keyof SettingsShape
export type SettingValue<Key extends SettingKey> = SettingsShape[Key]

let lastWrite: Promise<unknown> = Promise.resolve()

/** One setting for its control, which shows a new value once it is stored. */
export function useSetting<Key extends SettingKey>(key: Key) {
  const value = useSession((session) => session.settings[key])
  const [error, saving] = useSaving()

  /** A list or a record is stored as a whole, so each change waits for the one before and builds on it. */
  function changeWith(change: (stored: SettingValue<Key>) => SettingValue<Key>) {
    const write = lastWrite.then(() => {
      const { settings, updateSettings } = useSession.getState()
      return updateSettings({ [key]: change(settings[key]) })
    })
    lastWrite = write
    return saving(write)
  }
  const change = (changed: SettingValue<Key>) => changeWith(() => changed)
  return { value, change, changeWith, error }
}
