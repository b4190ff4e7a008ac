import { MAX_SAMPLE } from '../../../shared/redis/memory-analyzer-texts'

/** How many keys to look at, from the text of the field; null when it names no such number. */
export function parseSampleCap(text: string): number | null {
  const cap = Number.parseInt(text, 10)
  return cap >= 1 && cap <= MAX_SAMPLE ? cap : null
}
