// The models that a provider publishes, as the model picker shows them. Entries that do not fit are left out,
// so that one odd model does not cost the user the whole list.

import { z } from 'zod'
import type { AiModelSchema } from '../../../shared/ai/model-list'
import { vendorName, vendorOfId } from '../../../shared/ai/model-vendors'
import { UNKNOWN_MODEL } from '../../../shared/ai/unknown-model'
import { isRecord } from '../../../shared/is-record'

const texts = z.array(z.string()).nullish()
const price = z.union([z.string(), z.number()]).nullish()

const RawModel = z.object({
  id: z.string().min(1),
  name: z.string().optional(),
  created: z.number().nullish(),
  context_length: z.number().nullish(),
  architecture: z.object({ input_modalities: texts, output_modalities: texts }).nullish(),
  pricing: z.object({ prompt: price, completion: price }).nullish(),
  supported_parameters: texts,
  expiration_date: price,
})
type RawModel = z.infer<typeof RawModel>

/** `now` in milliseconds; a model that has expired by then is left out. */
export function normalizeOpenRouterModels(body: unknown, now: number): AiModelSchema[] {
  const models = new Map<string, AiModelSchema>()
  for (const entry of entriesOf(body)) {
    const { data: raw } = RawModel.safeParse(entry)
    if (!raw || models.has(raw.id) || raw.id.endsWith(':batch')) continue
    const outputs = raw.architecture?.output_modalities
    if (outputs && !outputs.includes('text')) continue
    const expires = expiryOf(raw.expiration_date)
    if (expires !== null && expires * 1_000 <= now) continue
    models.set(raw.id, describeModel(raw, expires))
  }
  return [...models.values()]
}

export function normalizeLocalModels(body: unknown): AiModelSchema[] {
  const ids = entriesOf(body).flatMap((entry) =>
    isRecord(entry) && typeof entry.id === 'string' && entry.id.trim() ? [entry.id] : [],
  )
  return [...new Set(ids)].map((id) => ({
    id,
    name: id,
    vendor: 'local',
    vendorName: 'Local',
    ...UNKNOWN_MODEL,
    free: true,
  }))
}

function entriesOf(body: unknown): readonly unknown[] {
  return isRecord(body) && Array.isArray(body.data) ? body.data : []
}

function describeModel(raw: RawModel, expires: number | null): AiModelSchema {
  const { id } = raw
  const vendor = vendorOfId(id)
  const rawName = raw.name?.trim() || id.slice(id.indexOf('/') + 1)
  const colon = rawName.indexOf(': ')
  const [prefix, fullName] =
    colon > 0 ? [rawName.slice(0, colon), rawName.slice(colon + 2)] : ['', rawName]
  const promptPrice = perMillion(raw.pricing?.prompt)
  const completionPrice = perMillion(raw.pricing?.completion)
  return {
    id,
    name: fullName.replace(/(?<!\s)\s*\(free\)\s*$/i, '') || fullName,
    vendor,
    vendorName: vendorName(vendor, prefix),
    created: raw.created ?? 0,
    contextLength: raw.context_length ?? null,
    promptPrice,
    completionPrice,
    tools: raw.supported_parameters?.includes('tools') ?? false,
    vision: raw.architecture?.input_modalities?.includes('image') ?? false,
    free: id.endsWith(':free') || (promptPrice === 0 && completionPrice === 0),
    expires,
  }
}

/** Converts a price per token, which is too small to read, into the price of a million tokens. */
function perMillion(sent: string | number | null | undefined): number | null {
  if (sent === undefined || sent === null || sent === '') return null
  const perToken = Number(sent)
  if (!Number.isFinite(perToken) || perToken < 0) return null
  return Number((perToken * 1_000_000).toPrecision(6))
}

const LATEST_AS_SECONDS = 100_000_000_000 // a greater number counts milliseconds

/** Returns when the model expires, in Unix seconds. */
function expiryOf(sent: string | number | null | undefined): number | null {
  if (sent === undefined || sent === null || sent === '') return null
  if (typeof sent === 'number' && sent <= LATEST_AS_SECONDS) return sent
  const time = typeof sent === 'number' ? sent : Date.parse(sent)
  return Number.isNaN(time) ? null : Math.floor(time / 1_000)
}
