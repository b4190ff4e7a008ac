// Which models of a vendor are shown at first? The two latest of each family, unless they are older than a
// year. The others are folded away.

import type { AiModelSchema } from '../../../shared/ai/model-list'

const DAY_S = 86_400
const CURRENT_FOR_DAYS = 365
const CURRENT_IN_FAMILY = 2

export interface VendorModels {
  readonly latest: readonly AiModelSchema[] // newest first, as are the legacy ones
  readonly legacy: readonly AiModelSchema[]
}

/** `now` in milliseconds. */
export function groupForVendor(models: readonly AiModelSchema[], now: number): VendorModels {
  const since = now / 1000 - CURRENT_FOR_DAYS * DAY_S
  const sizes = new Map<string, number>()
  const latest: AiModelSchema[] = []
  const legacy: AiModelSchema[] = []
  for (const model of models.toSorted(
    (a, b) => b.created - a.created || a.id.localeCompare(b.id),
  )) {
    const family = modelFamily(model.name) + (model.free ? ' (free)' : '')
    const size = sizes.get(family) ?? 0
    if (size < CURRENT_IN_FAMILY && model.created >= since) {
      sizes.set(family, size + 1)
      latest.push(model)
    } else legacy.push(model)
  }
  return { latest, legacy }
}

/** The name without what tells its versions apart: "Gemini 2.5 Flash Preview 05-20" is a Gemini Flash. */
export function modelFamily(name: string): string {
  const family = name
    // eslint-disable-next-line regexp/no-super-linear-move -- the name of a model fits in a menu
    .replace(/\([^)]*\)/g, ' ')
    .replace(/\b(?:preview|latest)\b/gi, ' ')
    .replace(/([a-z])\d+(?:\.\d+)*(?=$|[\s-])/gi, '$1') // Qwen3
    .replace(/(?:^|[\s-])v?\d+(?:[._-]\d+)*[a-z]{0,2}(?=$|[\s-])/gi, ' ') // 4.5, 235B, -4o
    .replace(/\s+/g, ' ')
    .replace(/ ?- ?(?= |$)/g, ' ')
    .replace(/ +/g, ' ')
    .trim()
  return family || name
}
