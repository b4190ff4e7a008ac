// How long something has gone on, in the few characters that the list of sessions has for it.

/** "250ms", "1.5s", "2.0m", "3.0h"; a dash for null. */
export function ageText(ms: number | null): string {
  if (ms === null) return '—'
  if (ms < 1_000) return `${Math.max(0, Math.round(ms))}ms`
  if (ms < 60_000) return `${(ms / 1_000).toFixed(1)}s`
  if (ms < 3_600_000) return `${(ms / 60_000).toFixed(1)}m`
  return `${(ms / 3_600_000).toFixed(1)}h`
}
