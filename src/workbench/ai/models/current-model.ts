// The model that answers now, as far as its provider's list describes it.

import { findAgentModel } from '../../../shared/ai/agent-models'
import { AGENT_NAMES } from '../../../shared/ai/cli-agents'
import type { AiModelSchema } from '../../../shared/ai/model-list'
import type { SettingsShape } from '../../../shared/settings/settings-shape'
import { chosenModelId } from '../../store/ai/chosen-model'
import { useModels } from './model-lists'
import { useSession } from '../../store/use-session'
import { stubModel } from './stub-model'

/**
 * Returns the chosen model. When none is chosen, returns the default of a coding agent, and undefined for
 * others.
 */
export function currentModel(
  settings: SettingsShape,
  models: readonly AiModelSchema[],
): AiModelSchema | undefined {
  const id = chosenModelId(settings)
  const listed = isAgent(settings.aiProvider)
    ? findAgentModel(models, id)
    : models.find((model) => model.id === id)
  if (listed) return listed
  if (id !== '') return stubModel(id)
  return isAgent(settings.aiProvider) ? models.find(({ isDefault }) => isDefault) : undefined
}

export function isAgent(
  provider: SettingsShape['aiProvider'],
): provider is keyof typeof AGENT_NAMES {
  return provider in AGENT_NAMES
}

/** The name of the current model where it is known not to read images. */
export function useBlindModel(): string | undefined {
  const settings = useSession((session) => session.settings)
  const models = useModels()
  if (settings.aiProvider !== 'openrouter') return undefined
  const id = chosenModelId(settings)
  return models.find((model) => model.id === id && !model.vision)?.name
}
