// Sizes, shares and times as the health screens write them.

const UNITS = ['KiB', 'MiB', 'GiB', 'TiB', 'PiB']

export function sizeText(bytes: number): string {
  if (Math.abs(bytes) < 1024) return `${Math.round(bytes)} B`
  let value = bytes / 1024
  let unit = 0
  while (Math.abs(value) >= 1024 && unit < UNITS.length - 1) {
    value /= 1024
    unit++
  }
  return `${value.toFixed(Math.abs(value) >= 100 ? 0 : 1)} ${UNITS[unit]}`
}

export function countText(count: number): string {
  return Math.round(count).toLocaleString('en-US')
}

export function percentText(percent: number, decimals = 1): string {
  return `${percent.toFixed(decimals)}%`
}

/** In its largest unit: "250 ms", "1.5 s", "2.0 d". */
export function timeText(ms: number): string {
  if (ms < 1_000) return `${Math.round(ms)} ms`
  if (ms < 60_000) return `${(ms / 1_000).toFixed(1)} s`
  if (ms < 3_600_000) return `${(ms / 60_000).toFixed(1)} min`
  if (ms < 48 * 3_600_000) return `${(ms / 3_600_000).toFixed(1)} h`
  return `${(ms / 86_400_000).toFixed(1)} d`
}
