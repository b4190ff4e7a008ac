// How long something took, as short as it can be said: "245 ms", "1s 500 ms", "1m 4 ms".

export function formatDuration(durationMs: number): string {
  if (!Number.isFinite(durationMs) || durationMs < 0) return '–'
  const ms = Math.round(durationMs) // first, or 1,999.6 ms would read "1s 1000 ms"
  if (ms < 1_000) return `${ms.toLocaleString()} ms`
  const minutes = Math.floor(ms / 60_000)
  const seconds = Math.floor((ms % 60_000) / 1_000)
  const rest = ms % 1_000
  return [minutes && `${minutes}m`, seconds && `${seconds}s`, rest && `${rest} ms`]
    .filter(Boolean)
    .join(' ')
}
