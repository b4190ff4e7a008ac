// When was a loaded row read? The database isn't the user's alone: in a night, a table may be filled anew, and the same
// key then stands for another record.

import type { Row } from '../../../shared/results/query-result'
import type { Reading } from '../session/pending-edit'

const HOUR_MS = 3_600_000
const readings = new WeakMap<Row, Reading>()

export function noteRead(rows: readonly Row[], connectionGen: number): void {
  const reading = { at: Date.now(), connectionGen }
  for (const row of rows) readings.set(row, reading)
}

export function noteSameReading(row: Row, copy: Row): void {
  const reading = readings.get(row)
  if (reading) readings.set(copy, reading)
}

export function readingOf(row: Row): Reading | undefined {
  return readings.get(row)
}

/** Whether a row was read more than an hour ago, or before the connection that is open now. */
export function isOld(reading: Reading | undefined, connectionGen: number): boolean {
  if (!reading || reading.connectionGen !== connectionGen) return true
  return Date.now() - reading.at > HOUR_MS
}
