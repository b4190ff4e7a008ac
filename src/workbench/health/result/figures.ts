// Sizes, shares and times as the health screens write them.

import { byteSize } from '../../../shared/byte-size'

const UNITS = ['KiB', 'MiB', 'GiB', 'TiB', 'PiB']

export function sizeText(bytes: number): string {
  // The unrounded value decides, so the decimal goes at exactly 100 and not at what rounds to it.
  const decimals = (value: number) => (Math.abs(value) < 100 ? 1 : 0)
  return byteSize(bytes, { units: UNITS, decimals })
}

/**
 * The fixed locale keeps the grouping the same on every machine: 1234.6 reads "1,235".
 */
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
  // Hours run up to two days: 36 hours read "36.0 h", and 48 are the first to read "2.0 d".
  if (ms < 48 * 3_600_000) return `${(ms / 3_600_000).toFixed(1)} h`
  return `${(ms / 86_400_000).toFixed(1)} d`
}
