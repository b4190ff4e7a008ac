// Which models can the installed Claude Code run? It has no list of them, so the manifest says.

import type { AiModelSchema, AiModelsResultSchema } from '../../../../shared/ai/model-list'
import type { ManifestModel, ModelManifest } from '../../../../shared/ai/model-manifest'
import { isOlder } from '../../../../shared/ai/program-version'
import { agentModel } from './agent-model'

export interface ClaudeCodeModel {
  readonly model: AiModelSchema
  readonly needs: NonNullable<ManifestModel['adapter']>['claudeCode']
  /** The name that Claude Code has for an effort, where it differs; null when it is told no effort. */
  readonly effortMap: Readonly<Record<string, string | null>>
}

export function claudeCodeCatalog({ providers }: ModelManifest): ClaudeCodeModel[] {
  const { defaults, profiles, models } = providers['claude-code']
  return models.map(({ slug, name, aliases, status, badge, profile: profileName, adapter }) => {
    const profile = profileName === undefined ? undefined : profiles[profileName]
    const { effortMap = {}, fixedContextWindowTokens = null } = profile?.adapter?.claudeCode ?? {}
    const model = agentModel('claude-code', {
      id: slug,
      name,
      contextLength: fixedContextWindowTokens,
      ...(aliases?.length && { aliases }),
      ...(slug === defaults?.chat && { isDefault: true }),
      ...(status === 'legacy' && { isLegacy: true }),
      ...(badge && { badge }),
      capabilities: profile?.capabilities ?? { optionDescriptors: [] },
    })
    return { model, needs: adapter?.claudeCode, effortMap }
  })
}

/** Whether this version runs the model. With an unknown version, only models that run on every version do. */
export function runsOn(version: string | undefined, { needs }: ClaudeCodeModel): boolean {
  const { minVersion, maxVersionExclusive } = needs ?? {}
  if (!minVersion && !maxVersionExclusive) return true
  if (!version || (minVersion && isOlder(version, minVersion))) return false
  return !maxVersionExclusive || isOlder(version, maxVersionExclusive)
}

/** Lists the models that this version runs. With an unknown version it lists all, since any may be there. */
export function claudeCodeModels(
  manifest: ModelManifest,
  version: string | undefined,
): Pick<AiModelsResultSchema, 'models' | 'updateRequired'> {
  const catalog = claudeCodeCatalog(manifest)
  if (!version) return { models: catalog.map(({ model }) => model) }
  const models = catalog.filter((entry) => runsOn(version, entry)).map(({ model }) => model)
  const updateRequired = catalog.flatMap(({ model, needs }) => {
    const { id: slug, name, badge, isLegacy } = model
    const minVersion = needs?.minVersion
    if (isLegacy || !minVersion || !isOlder(version, minVersion)) return []
    return [{ slug, name, minVersion, ...(badge && { badge }) }]
  })
  return { models, ...(updateRequired.length > 0 && { updateRequired }) }
}
