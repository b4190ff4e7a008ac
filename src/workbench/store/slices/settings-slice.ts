// The page's copy of the settings. The application keeps the originals and takes a map or a list only
// as a whole, so none may be written before the stored one was read: it would be replaced by what
// little the page knows.

import { SettingsShape } from '../../../shared/settings/settings-shape'
import { applyFonts } from '../../base/appearance/apply-fonts'
import { applyRowStripes, applyTheme } from '../../base/appearance/apply-theme'
import { ipc } from '../../base/ipc'
import { DEFAULT_SETTINGS, withDefaults } from '../session/default-settings'
import { errorText } from '../../../shared/errors/error-text'
import type { SliceOf } from '../session/session'
import { toggled } from '../../base/toggled'
import { useUpdateToasts } from '../use-update-toasts'
import type { SettingsSlice } from '../session/settings'

export const SETTINGS_TOAST = 'settings-not-saved'

export const createSettingsSlice: SliceOf<SettingsSlice> = (set, get) => {
  let loaded = false // and not known to have changed since
  let loading: Promise<string | null> | undefined

  /** Reads the stored settings. Returns why that failed, or null. */
  async function read(): Promise<string | null> {
    loaded = false
    try {
      const settings = withDefaults(await ipc.settings.get())
      loaded = true
      set({ settings })
      showAppearance(settings)
      return null
    } catch (error) {
      console.error('[ketrel] settings.get failed', error)
      return errorText(error)
    } finally {
      loading = undefined
    }
  }

  /** Reads once for all who wait: a second answer would undo what was changed after the first. */
  const load = () => (loading ??= read())

  return {
    settings: DEFAULT_SETTINGS,

    async loadSettings() {
      if (loading) await loading // its answer may be older than the reason to load
      await load()
    },

    async updateSettings(patch) {
      if (!loaded) {
        const failure = await load()
        if (failure !== null) return notSaved(failure)
        // The maps and lists of the patch were made before the stored ones were known, and would replace them.
        if (Object.values(patch).some((value) => typeof value === 'object' && value !== null)) {
          return notSaved('The stored settings have only now been read. Make the change again.')
        }
      }
      try {
        const answer = withDefaults(await ipc.settings.set(patch))
        const settings = mergeResponse(get().settings, answer, Object.keys(patch))
        set({ settings })
        showAppearance(settings)
        return null
      } catch (error) {
        console.error('[ketrel] settings.set failed', error)
        return notSaved(errorText(error))
      }
    },

    async changeSettings(change) {
      if (!loaded) {
        const failure = await load()
        if (failure !== null) return notSaved(failure)
      }
      const patch = change(get().settings)
      const keys = Object.keys(patch)
      if (keys.length === 0) return null
      set(({ settings }) => ({ settings: { ...settings, ...patch } }))
      if (patch.theme) applyTheme(patch.theme, get().settings.themeName)
      try {
        await ipc.settings.set(patch)
        return null
      } catch (error) {
        console.error(`[ketrel] persist ${keys.join(', ')} failed`, error)
        return notSaved(errorText(error))
      }
    },

    async clearAiApiKey() {
      try {
        const settings = withDefaults(await ipc.settings.clearApiKey())
        loaded = true
        set({ settings })
      } catch (error) {
        console.error('[ketrel] settings.clearApiKey failed', error)
        notSaved(errorText(error))
      }
    },

    setSidebarWidth: (width) => setWidth('sidebarWidth', width),
    setRightSidebarWidth: (width) => setWidth('rightSidebarWidth', width),

    async toggleSidebar() {
      await get().changeSettings(({ sidebarCollapsed }) => ({
        sidebarCollapsed: !sidebarCollapsed,
      }))
    },

    async toggleTheme() {
      await get().changeSettings(({ theme }) => ({ theme: theme === 'light' ? 'dark' : 'light' }))
    },

    async toggleFavoriteSchema(connectionId, schema) {
      await get().changeSettings(({ favoriteSchemas }) => ({
        favoriteSchemas: withToggled(favoriteSchemas, connectionId, schema),
      }))
    },

    async toggleFavoriteTable(connectionId, schema, table) {
      await get().changeSettings(({ favoriteTables }) => ({
        favoriteTables: withToggled(favoriteTables, connectionId, `${schema}.${table}`),
      }))
    },

    async setConnectionTag(connectionId, tag) {
      await get().changeSettings(({ connectionTags }) => {
        const { [connectionId]: _, ...others } = connectionTags
        return { connectionTags: tag ? { ...others, [connectionId]: tag } : others }
      })
    },
  }

  function setWidth(key: 'sidebarWidth' | 'rightSidebarWidth', width: number): void {
    if (!Number.isFinite(width)) return
    const { minValue, maxValue } = SettingsShape.shape[key].unwrap()
    const fitting = Math.min(Math.max(Math.round(width), minValue ?? 0), maxValue ?? Infinity)
    set(({ settings }) => ({ settings: { ...settings, [key]: fitting } }))
  }
}

/**
 * Takes from the answer only the keys that were sent, and the flags for stored secrets. For the others the
 * page may know more by now, such as a width that is being dragged.
 */
export function mergeResponse(
  current: SettingsShape,
  answer: SettingsShape,
  sent: readonly string[],
): SettingsShape {
  const isTaken = (key: string) => sent.includes(key) || /^has[A-Z]/.test(key)
  return Object.fromEntries([
    ...Object.entries(current).filter(([key]) => !sent.includes(key)),
    ...Object.entries(answer).filter(([key]) => isTaken(key)),
  ]) as SettingsShape
}

function showAppearance(settings: SettingsShape): void {
  applyTheme(settings.theme, settings.themeName)
  applyFonts(settings.fontSans, settings.fontMono)
  applyRowStripes(settings.gridAlternatingRows)
}

function withToggled(
  favorites: Readonly<Record<string, string[]>>,
  connectionId: string,
  name: string,
): Record<string, string[]> {
  const names = toggled(new Set(favorites[connectionId]), name)
  return { ...favorites, [connectionId]: [...names].sort() }
}

function notSaved(reason: string): string {
  useUpdateToasts.getState().push({
    id: SETTINGS_TOAST,
    tone: 'warn',
    title: 'The last change to the settings was not saved',
    detail: reason,
    actions: [],
  })
  return reason
}
