// How much does the chosen model of a coding agent think, and how soon does it answer? What can be set differs
// from model to model, and a setting that the present one does not offer counts as its default.

import {
  findAgentModel,
  selectDescriptor,
  type ModelOption,
  type ModelOptionId,
  type SelectDescriptor,
} from '../../../shared/ai/agent-models'
import type { AiCliProvider } from '../../../shared/ai/cli-agents'
import type { AiModelSchema } from '../../../shared/ai/model-list'
import type { SettingsShape } from '../../../shared/settings/settings-shape'
import { chosenModelId } from '../../store/ai/chosen-model'
import { useModels } from './model-lists'
import { useSession } from '../../store/use-session'
import { isAgent } from './current-model'

export interface ModelTrait {
  readonly setting: 'aiCodexEffort' | 'aiClaudeCodeEffort' | 'aiCodexServiceTier'
  readonly options: readonly ModelOption[]
  readonly value: string // the id of one of them, or empty
}

export interface AgentTraits {
  readonly effort?: ModelTrait | undefined
  readonly speed?: ModelTrait | undefined
  readonly label: string // "High · Fast"
}

const EFFORT_SETTINGS = { codex: 'aiCodexEffort', 'claude-code': 'aiClaudeCodeEffort' } as const

/** Returns undefined where there is nothing to choose. */
export function agentTraits(
  settings: SettingsShape,
  models: readonly AiModelSchema[],
): AgentTraits | undefined {
  const { aiProvider } = settings
  if (!isAgent(aiProvider)) return undefined
  const id = chosenModelId(settings)
  const model = id ? findAgentModel(models, id) : models.find(({ isDefault }) => isDefault)
  const trait = (id: ModelOptionId, setting: ModelTrait['setting']) => {
    const descriptor = selectDescriptor(model, id)
    return descriptor && { ...traitOf(descriptor, settings[setting]), setting }
  }
  const effort = trait('effort', EFFORT_SETTINGS[aiProvider])
  const speed = hasSpeed(aiProvider) ? trait('serviceTier', 'aiCodexServiceTier') : undefined
  if (!effort && !speed) return undefined
  const chosenSpeed = speed && chosenOption(speed)
  const label = [
    effort && chosenOption(effort)?.label,
    chosenSpeed?.isDefault ? undefined : chosenSpeed?.label,
  ]
  return { effort, speed, label: label.filter(Boolean).join(' · ') }
}

export function useAgentTraits(): AgentTraits | undefined {
  const settings = useSession((session) => session.settings)
  return agentTraits(settings, useModels())
}

/**
 * Returns the value to store for a choice. The default is stored as an empty text, so that it stays the
 * default when the agent changes it.
 */
export function storedOption({ options }: Pick<ModelTrait, 'options'>, id: string): string {
  return options.some((option) => option.isDefault && option.id === id) ? '' : id
}

function hasSpeed(provider: AiCliProvider): boolean {
  return provider === 'codex'
}

function traitOf({ options, currentValue }: SelectDescriptor, saved: string) {
  const chosen =
    options.find(({ id }) => id === saved.trim()) ??
    options.find(({ isDefault }) => isDefault) ??
    options.find(({ id }) => id === currentValue)
  return { options, value: chosen?.id ?? '' }
}

function chosenOption({ options, value }: ModelTrait): ModelOption | undefined {
  return options.find(({ id }) => id === value)
}
