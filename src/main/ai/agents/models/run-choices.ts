// What is an agent told of the saved model, effort and speed? Only what the model offers: settings outlive the
// model that they were made for.

import {
  findAgentModel,
  selectDescriptor,
  type ModelOptionId,
} from '../../../../shared/ai/agent-models'
import type { AiModelSchema } from '../../../../shared/ai/model-list'
import type { ModelManifest } from '../../../../shared/ai/model-manifest'
import { isSafeOptionId } from '../../../../shared/ai/safe-names'
import type { AgentChoices } from '../agent-run'
import type { ClaudeCodeFacts } from '../claude-code/claude-code-facts'
import { claudeCodeCatalog, runsOn, type ClaudeCodeModel } from './claude-code-models'
import { ownDefaultEffort, STANDARD_SPEED } from './codex-models'

/** As the settings hold them, each empty for the default. */
export interface SavedChoices {
  readonly model: string
  readonly effort: string
  readonly speed: string // Codex only
}

/**
 * `models` is the last list of Codex, if there was one. Where Ketrel shows another default than Codex has, Codex is
 * told, so that what is shown is what runs.
 */
export function codexChoices(
  models: readonly AiModelSchema[] | undefined,
  saved: SavedChoices,
): AgentChoices {
  const typed = saved.model.trim()
  const chosen = typed
    ? findAgentModel(models ?? [], typed)
    : models?.find(({ isDefault }) => isDefault)
  const model = typed || (chosen?.id ?? '')
  const choose = (id: ModelOptionId, value: string | undefined = '') => {
    if (models) return offered(chosen, id, value)
    return isSafeOptionId(value.trim()) ? value.trim() : undefined
  }
  const effort = choose('effort', saved.effort) ?? choose('effort', ownDefaultEffort(model))
  const speed = choose('serviceTier', saved.speed)
  return { model, effort, serviceTier: speed === STANDARD_SPEED ? undefined : speed }
}

const FALLBACK_MODEL = 'sonnet'
const USUAL_EFFORTS = new Set(['low', 'medium', 'high', 'xhigh', 'max'])

/** `facts` are missing when the program is. */
export function claudeCodeChoices(
  manifest: ModelManifest,
  facts: ClaudeCodeFacts | undefined,
  saved: Omit<SavedChoices, 'speed'>,
): AgentChoices {
  const catalog = claudeCodeCatalog(manifest)
  const usable = catalog.filter((entry) => runsOn(facts?.version, entry)).map(({ model }) => model)
  const typed = saved.model.trim()
  const model = typed
    ? (findAgentModel(usable, typed)?.id ?? typed)
    : (usable.find(({ isDefault }) => isDefault)?.id ?? FALLBACK_MODEL)
  const effort = facts?.takesEffort ? claudeCodeEffort(catalog, model, saved.effort) : undefined
  return { model, effort }
}

function claudeCodeEffort(
  catalog: readonly ClaudeCodeModel[],
  model: string,
  saved: string,
): string | undefined {
  const known = findAgentModel(
    catalog.map((entry) => entry.model),
    model,
  )
  if (!known) return USUAL_EFFORTS.has(saved.trim()) ? saved.trim() : undefined
  const effort = offered(known, 'effort', saved)
  if (effort === undefined) return undefined
  const { effortMap = {} } = catalog.find((entry) => entry.model === known) ?? {}
  const told = Object.hasOwn(effortMap, effort) ? effortMap[effort] : effort
  return told ?? undefined
}

function offered(
  model: AiModelSchema | undefined,
  id: ModelOptionId,
  saved: string,
): string | undefined {
  return selectDescriptor(model, id)?.options.find((option) => option.id === saved.trim())?.id
}
