// Which models can the user choose from? OpenRouter's long list is kept for some hours, and shown even when it
// is older and the network is gone; a program on this computer is asked each time.

import { readFile } from 'node:fs/promises'
import { z } from 'zod'
import { AiModelSchema, type AiModelsResultSchema } from '../../../shared/ai/model-list'
import { errorText } from '../../../shared/errors/error-text'
import { writeFileAtomicAsync } from '../../files/write-file-atomic'
import { resolveLocalModelsUrl } from '../chat/endpoints'
import { isUnreachable } from '../is-unreachable'
import { getJson } from './get-json'
import { normalizeLocalModels, normalizeOpenRouterModels } from './normalize-models'

const FRESH_FOR_MS = 6 * 60 * 60 * 1_000

interface ModelList {
  readonly fetchedAt: number
  readonly models: AiModelSchema[]
}

export async function listOpenRouterModels(
  { refresh = false }: { refresh?: boolean | undefined },
  { cachePath, url }: { cachePath: string; url: string },
): Promise<AiModelsResultSchema> {
  const now = Date.now()
  const cached = await readCache(cachePath, now)
  const age = cached ? now - cached.fetchedAt : Infinity
  if (cached && !refresh && age >= 0 && age < FRESH_FOR_MS) return { ...cached, source: 'cache' }
  try {
    const models = normalizeOpenRouterModels(await getJson(url), now)
    if (models.length === 0) throw new Error('The response had no models.')
    const list = { fetchedAt: now, models }
    await writeCache(cachePath, list)
    return { ...list, source: 'live' }
  } catch (error) {
    const reason = reasonOf(error)
    if (cached) return { ...cached, source: 'cache', error: reason }
    return noModels(reason)
  }
}

export async function listLocalModels(localUrl: string): Promise<AiModelsResultSchema> {
  const address = resolveLocalModelsUrl(localUrl)
  if (!address.ok) return noModels(address.error)
  try {
    const models = normalizeLocalModels(await getJson(address.url))
    return { models, fetchedAt: Date.now(), source: 'live' }
  } catch {
    return noModels(
      `Could not reach the local model at ${localUrl.trim()}. Is Ollama (or LM Studio) running?`,
    )
  }
}

function noModels(error: string): AiModelsResultSchema {
  return { models: [], fetchedAt: 0, source: 'none', error }
}

const CacheFile = z.object({ fetchedAt: z.number(), models: z.array(z.unknown()) })

/** Reads the stored list, without the models that have expired since. */
async function readCache(path: string, now: number): Promise<ModelList | undefined> {
  try {
    const { fetchedAt, models } = CacheFile.parse(JSON.parse(await readFile(path, 'utf8')))
    const usable = models.flatMap((model) => {
      const { data } = AiModelSchema.safeParse(model)
      return data && (data.expires === null || data.expires * 1_000 > now) ? [data] : []
    })
    return usable.length > 0 ? { fetchedAt, models: usable } : undefined
  } catch {
    return undefined
  }
}

async function writeCache(path: string, list: ModelList): Promise<void> {
  try {
    await writeFileAtomicAsync(path, JSON.stringify(list), { durable: false })
  } catch {
    // The next request asks OpenRouter again.
  }
}

/** Explains a failed request. The reason beneath "fetch failed" helps most, unless the network is gone. */
function reasonOf(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined
  if ((error as Error).name === 'TimeoutError' || isUnreachable(cause)) {
    return 'OpenRouter did not answer. Check that this computer is online, then refresh the list.'
  }
  return cause instanceof Error && cause.message
    ? `${errorText(error)} (${cause.message})`
    : errorText(error)
}
