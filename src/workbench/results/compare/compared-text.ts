// How compared values and times are written.

import { jsonText } from '../../../shared/engines/cell-text'
import type { CellValue } from '../../store/compare/compare-records'

const SHOWN_BYTES = 32

/** Returns a value as text; empty for NULL, which the view marks in its own way. */
export function comparedText(value: CellValue): string {
  if (value === null || value === undefined) return ''
  if (value instanceof Date) {
    return Number.isNaN(value.getTime()) ? 'Invalid Date' : value.toISOString()
  }
  if (value instanceof Uint8Array) {
    const shown = Array.from(value.subarray(0, SHOWN_BYTES), (byte) =>
      byte.toString(16).padStart(2, '0'),
    )
    return `\\x${shown.join('')}${value.length > SHOWN_BYTES ? '…' : ''}`
  }
  return typeof value === 'object' ? jsonText(value) : String(value)
}

/** Returns when the rows were read: only the time when it was today. */
export function formatCaptured(capturedAt: number | null, now = Date.now()): string {
  if (capturedAt === null) return ''
  const date = new Date(capturedAt)
  const twoDigits = { hour: '2-digit', minute: '2-digit', second: '2-digit' } as const
  const time = date.toLocaleTimeString(undefined, twoDigits)
  if (date.toDateString() === new Date(now).toDateString()) return time
  return `${date.toLocaleDateString(undefined, { month: 'short', day: 'numeric' })}, ${time}`
}
