// Which models does the typed text mean?

import type { AiModelSchema } from '../../../shared/ai/model-list'

/** Each word must occur somewhere, in any order. */
export function searchModels(models: readonly AiModelSchema[], query: string): AiModelSchema[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  return models.filter(({ name, id, aliases = [], vendorName }) => {
    const text = [name, id, ...aliases, vendorName].join(' ').toLowerCase()
    return words.every((word) => text.includes(word))
  })
}

/** Such as "anthropic/claude-sonnet". */
export function looksLikeModelId(text: string): boolean {
  return /^[\w.-]+\/[^\s/]\S*$/.test(text.trim())
}

export function isNamed(model: AiModelSchema, name: string): boolean {
  const searched = name.toLowerCase()
  return [model.id, ...(model.aliases ?? [])].some((other) => other.toLowerCase() === searched)
}
