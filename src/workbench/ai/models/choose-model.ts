// Chooses a model of the present provider. For OpenRouter's long list, the last ones and the favourites are
// remembered.

import { MODEL_SETTINGS } from '../../store/ai/chosen-model'
import { useSession } from '../../store/use-session'
import { toggled } from '../../base/toggled'

const MAX_RECENT = 5

export function chooseModel(id: string): void {
  const { settings, updateSettings } = useSession.getState()
  const { aiProvider, aiRecentModels } = settings
  void updateSettings({
    [MODEL_SETTINGS[aiProvider]]: id,
    ...(aiProvider === 'openrouter' && { aiRecentModels: pushRecent(aiRecentModels, id) }),
  })
}

export function pushRecent(recents: readonly string[], id: string): string[] {
  return [id, ...recents.filter((recent) => recent !== id)].slice(0, MAX_RECENT)
}

export function toggleFavorite(id: string): void {
  void useSession.getState().changeSettings(({ aiFavoriteModels }) => ({
    aiFavoriteModels: [...toggled(new Set(aiFavoriteModels), id)],
  }))
}
