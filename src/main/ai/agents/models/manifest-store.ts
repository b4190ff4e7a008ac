// Which copy of the model manifest holds now? The newest of the one that Ketrel came with, the one fetched last,
// and the published one. Whatever fails on the way, there is always one.

import { readFile } from 'node:fs/promises'
import { z } from 'zod'
import { builtInManifest, manifestDate, ModelManifest } from '../../../../shared/ai/model-manifest'
import { writeFileAtomicAsync } from '../../../files/write-file-atomic'
import { getJson } from '../../models/get-json'

const FRESH_FOR_MS = 60 * 60_000
const RETRY_AFTER_MS = 5 * 60_000
const MAX_BYTES = 1_024 * 1_024
const CLOCK_TOLERANCE_MS = 24 * 60 * 60_000

const CacheFile = z.object({ fetchedAtMs: z.number(), manifest: ModelManifest })

export interface ManifestPlaces {
  readonly cachePath: string
  readonly address: string | undefined
}

export class ManifestStore {
  readonly #places: ManifestPlaces
  #manifest!: ModelManifest // set by the first read of the cache, for which no start of Ketrel waits
  #fetchedAt = -Infinity
  #triedAt = -Infinity
  #reading: Promise<void> | undefined
  #refreshing: Promise<void> | undefined

  constructor(places: ManifestPlaces) {
    this.#places = places
  }

  async current(): Promise<ModelManifest> {
    await (this.#reading ??= this.#readCache())
    return this.#manifest
  }

  /** Looks for a newer copy, unless it did so lately. Never fails. */
  refresh(): Promise<void> {
    this.#refreshing ??= this.#refresh().finally(() => (this.#refreshing = undefined))
    return this.#refreshing
  }

  async #refresh(): Promise<void> {
    const { address, cachePath } = this.#places
    await this.current()
    const now = Date.now()
    if (!address || isWithin(FRESH_FOR_MS, this.#fetchedAt, now)) return
    if (isWithin(RETRY_AFTER_MS, this.#triedAt, now)) return
    this.#triedAt = now
    try {
      const manifest = ModelManifest.parse(await getJson(address, MAX_BYTES))
      if (!this.#adopt(manifest, now)) return
      const cache = { fetchedAtMs: now, manifest } satisfies z.infer<typeof CacheFile>
      await writeFileAtomicAsync(cachePath, JSON.stringify(cache), { durable: false })
    } catch {
      // The copy at hand serves as well, and a later attempt may succeed.
    }
  }

  async #readCache(): Promise<void> {
    this.#manifest = builtInManifest()
    try {
      const text = await readFile(this.#places.cachePath, 'utf8')
      const { manifest, fetchedAtMs } = CacheFile.parse(JSON.parse(text))
      this.#adopt(manifest, fetchedAtMs)
    } catch {
      // There is no cached copy yet, or it has the format of another version.
    }
  }

  /**
   * Takes the manifest unless it is older than the present one, or dated so far ahead that it
   * would keep out all later ones.
   */
  #adopt(manifest: ModelManifest, fetchedAt: number): boolean {
    const date = manifestDate(manifest)
    if (date < manifestDate(this.#manifest) || date > Date.now() + CLOCK_TOLERANCE_MS) return false
    this.#manifest = manifest
    this.#fetchedAt = fetchedAt
    return true
  }
}

/**
 * Whether no more than `span` has passed since then. A time in the future does not
 * count: it came from a wrong clock.
 */
function isWithin(span: number, since: number, now: number): boolean {
  return now >= since && now - since < span
}
