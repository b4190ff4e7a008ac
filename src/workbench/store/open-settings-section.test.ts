/*
 * Walks through asking for a section, switching it and leaving. Leaving the canvas mode `settings`
 * resets the choice to `general`, so reopening without a wish starts there.
 */
import { expect, test } from 'vitest'
import { useSession } from './use-session'
import { openSettingsSection, useChosenSection } from './open-settings-section'

test('a section that was asked for is shown once; the next time starts with the first', () => {
  const { setCanvasMode } = useSession.getState()
  openSettingsSection('editor')
  expect(useSession.getState().canvasMode).toBe('settings')
  openSettingsSection('table') // also while the settings are open
  expect(useChosenSection.getState().id).toBe('table')
  setCanvasMode('database')
  setCanvasMode('settings')
  expect(useChosenSection.getState().id).toBe('general')
})
