// The models of a coding agent: which one does a setting name, and what can be chosen for it?

import type { AiModelSchema } from './model-list'

/** The reasoning effort, and for Codex how soon it answers. */
export type ModelOptionId = 'effort' | 'serviceTier'

type Descriptor = NonNullable<AiModelSchema['capabilities']>['optionDescriptors'][number]
export type SelectDescriptor = Extract<Descriptor, { type: 'select' }>
export type ModelOption = SelectDescriptor['options'][number]

/** Finds a model by its id, or else by an alias such as "sonnet". */
export function findAgentModel(
  models: readonly AiModelSchema[],
  idOrAlias: string,
): AiModelSchema | undefined {
  const name = idOrAlias.trim()
  if (name === '') return undefined
  const alias = name.toLowerCase()
  return (
    models.find(({ id }) => id === name) ??
    models.find(({ aliases }) => aliases?.some((other) => other.toLowerCase() === alias))
  )
}

/** Returns the choices that a model offers for an option; undefined when it offers none. */
export function selectDescriptor(
  model: AiModelSchema | undefined,
  id: ModelOptionId,
): SelectDescriptor | undefined {
  const descriptor = model?.capabilities?.optionDescriptors.find((option) => option.id === id)
  return descriptor?.type === 'select' && descriptor.options.length > 0 ? descriptor : undefined
}
