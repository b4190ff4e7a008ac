// How does the memory analyzer write sizes and times, and how many keys may it look at?

import { byteSize } from '../byte-size'

export const MAX_SAMPLE = 50_000

/** Without a blank, since it stands in narrow columns and bars: "1.5KB". */
export function fmtBytes(bytes: number): string {
  if (!Number.isFinite(bytes)) return '—'
  const decimals = (_: number, unit: string) => (unit === 'GB' ? 2 : 1)
  return byteSize(bytes, { units: ['KB', 'MB', 'GB'], decimals }).replace(' ', '')
}

export function fmtTtl(milliseconds: number): string {
  const seconds = milliseconds / 1000
  if (seconds < 60) return `${seconds.toFixed(1)}s`
  if (seconds < 3_600) return `${Math.floor(seconds / 60)}m ${Math.floor(seconds % 60)}s`
  if (seconds < 86_400) {
    return `${Math.floor(seconds / 3_600)}h ${Math.floor((seconds % 3_600) / 60)}m`
  }
  return `${Math.floor(seconds / 86_400)}d ${Math.floor((seconds % 86_400) / 3_600)}h`
}

export function fmtMs(milliseconds: number): string {
  return milliseconds < 1000 ? `${milliseconds}ms` : `${(milliseconds / 1000).toFixed(2)}s`
}
