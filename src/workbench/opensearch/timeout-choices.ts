/**
 * Offers request timeouts in milliseconds and words them: 30_000 reads "30 s", 300_000 "5 min".
 */
export const TIMEOUT_CHOICES = [10_000, 30_000, 60_000, 300_000, 900_000] as const

export function timeoutLabel(ms: number): string {
  return ms >= 60_000 ? `${ms / 60_000} min` : `${ms / 1_000} s`
}
