// What the page takes for a setting before the application has told the stored value.

import { SettingsShape } from '../../shared/settings/settings-shape'

export const DEFAULT_SETTINGS: SettingsShape = SettingsShape.parse({})

/** Null is a value; only what is missing takes its default. */
export function withDefaults(settings: Partial<SettingsShape>): SettingsShape {
  const present = Object.entries(settings).filter(([, value]) => value !== undefined)
  return { ...DEFAULT_SETTINGS, ...Object.fromEntries(present) }
}
