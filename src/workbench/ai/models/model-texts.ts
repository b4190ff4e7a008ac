// What a row of the model picker says about its model.

import type { AiModelSchema } from '../../../shared/ai/model-list'

const NEW_FOR_S = 30 * 86_400

/** "Anthropic · 200K · $3 / $15 per 1M" */
export function describeModel(model: AiModelSchema): string {
  const parts = [model.vendorName, formatContext(model.contextLength), formatPrice(model)]
  return parts.filter(Boolean).join(' · ')
}

export function formatContext(tokens: number | null): string {
  if (!tokens || tokens <= 0) return ''
  if (tokens >= 1_000_000) return `${Math.round(tokens / 100_000) / 10}M`
  return tokens >= 1_000 ? `${Math.round(tokens / 1_000)}K` : String(tokens)
}

export function formatPrice({
  free,
  promptPrice,
  completionPrice,
}: Pick<AiModelSchema, 'free' | 'promptPrice' | 'completionPrice'>): string {
  if (free) return 'Free'
  if (promptPrice === null || completionPrice === null) return ''
  return `$${priceText(promptPrice)} / $${priceText(completionPrice)} per 1M`
}

function priceText(price: number): string {
  const digits = price < 1 ? 1_000 : 100
  return String(Math.round(price * digits) / digits)
}

/** `now` in milliseconds. Something that is announced for a later day counts as new. */
export function isNew({ created }: Pick<AiModelSchema, 'created'>, now: number): boolean {
  return created !== 0 && now / 1000 - created <= NEW_FOR_S
}

export function shortModelName({ name, shortName }: AiModelSchema): string {
  return shortName || name.replace(/^(?:claude|anthropic)\s+/i, '').trim() || name
}
