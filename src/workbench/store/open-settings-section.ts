// Which section of the settings is shown? Other screens may ask for one; otherwise the settings open with the first.

import { create } from 'zustand'
import { useSession } from './use-session'

const FIRST_SECTION = 'general'

export const useChosenSection = create(() => ({ id: FIRST_SECTION }))

export function openSettingsSection(id: string): void {
  useSession.getState().setCanvasMode('settings')
  useChosenSection.setState({ id })
}

useSession.subscribe(({ canvasMode }, { canvasMode: before }) => {
  if (before === 'settings' && canvasMode !== 'settings') {
    useChosenSection.setState({ id: FIRST_SECTION })
  }
})
