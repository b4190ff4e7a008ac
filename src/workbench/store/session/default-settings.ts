// The settings that the page uses until the application has sent the stored ones.

import { SettingsShape } from '../../../shared/settings/settings-shape'

export const DEFAULT_SETTINGS: SettingsShape = SettingsShape.parse({})

/** Fills in the settings that are missing. Null counts as a value. */
export function withDefaults(settings: Partial<SettingsShape>): SettingsShape {
  const present = Object.entries(settings).filter(([, value]) => value !== undefined)
  return { ...DEFAULT_SETTINGS, ...Object.fromEntries(present) }
}
