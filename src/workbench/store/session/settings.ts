// The settings, as the page knows them.

import { type ConnectionTag, SettingsShape } from '../../../shared/settings/settings-shape'
import type { SettingsPatch } from '../../../shared/settings/settings-patch'

export interface SettingsSlice {
  settings: SettingsShape // secrets are never in it

  loadSettings(): Promise<void>
  /** Sends new values and shows them once they are stored. Returns why they were not, or null. */
  updateSettings(patch: SettingsPatch): Promise<string | null>
  /**
   * Shows new values at once and then stores them. Meant for maps and lists, whose new value is
   * made from the present one.
   */
  changeSettings(change: (settings: SettingsShape) => SettingsPatch): Promise<string | null>
  clearAiApiKey(): Promise<void>
  setSidebarWidth(width: number): void
  setRightSidebarWidth(width: number): void
  toggleSidebar(): Promise<void>
  toggleTheme(): Promise<void>
  toggleFavoriteSchema(connectionId: string, schema: string): Promise<void>
  toggleFavoriteTable(connectionId: string, schema: string, table: string): Promise<void>
  setConnectionTag(connectionId: string, tag: ConnectionTag | null): Promise<void>
}
