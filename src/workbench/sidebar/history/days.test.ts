/*
 * Checks the day groups and the audit filter's date bounds in a zone where a day is not always 24
 * hours long.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { HistoryEntry } from '../../../shared/history/query-history'
import { auditFilterOf, EMPTY_AUDIT_FILTER } from './audit-filter'
import { groupByDay } from './group-by-day'

const zone = process.env.TZ
beforeAll(() => void (process.env.TZ = 'Europe/Berlin')) // its clocks change on 29 March and 25 October 2026
afterAll(() => {
  // Assigning undefined would store the text "undefined", so a zone that was not set is deleted
  // again.
  if (zone === undefined) delete process.env.TZ
  else process.env.TZ = zone
})

const HOUR = 3_600_000
const at = (time: string) => new Date(time).getTime()

test('statements stand under their own day, also when it had 23 hours', () => {
  // 24 hours before midnight of the 30th is 23:00 on the 28th, so measured days would put the last
  // entry under Yesterday.
  const ran = ['2026-03-30T00:00', '2026-03-29T23:59', '2026-03-29T00:00', '2026-03-28T23:59']
  const entries = ran.map((time) => ({ executedAt: at(time) }) as HistoryEntry)
  const days = groupByDay(entries, at('2026-03-30T00:30'))
  expect(days.map(({ label, entries }) => [label, entries.length])).toEqual([
    ['Today', 1],
    ['Yesterday', 2],
    ['Sat, Mar 28', 1],
  ])
})

test('the last day of a filter counts whole, whatever the clocks do', () => {
  const filterOf = (fromDate: string, toDate: string) =>
    auditFilterOf({ ...EMPTY_AUDIT_FILTER, fromDate, toDate })
  // `to` is the last millisecond of the day, so one is added before the length is taken.
  const { from = 0, to = 0 } = filterOf('2026-10-25', '2026-10-25')
  expect([from, to + 1 - from]).toEqual([at('2026-10-25T00:00'), 25 * HOUR])
  expect(filterOf('', '2026-12-31')).toEqual({ to: at('2027-01-01T00:00') - 1 })
  expect(filterOf('0002-05-04', '')).toEqual({ from: 0 }) // while the year is typed
  expect(filterOf('2026-5-4', 'soon')).toEqual({})
})
