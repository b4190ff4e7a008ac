// Dates and times as texts: taken apart for the pickers, put together again, and checked against the
// calendar. A value that cannot be taken apart stays as it was typed, for the server knows more forms.

import { baseType } from './type-name'

export interface TemporalParts {
  readonly date: string
  readonly time: string
  readonly tz: string // its distance from UTC as written
}

/** Words that stand for a moment, whatever the type. */
export const SPECIAL_TEMPORAL = [
  ...['infinity', '-infinity', 'now', 'today', 'tomorrow', 'yesterday', 'epoch', 'allballs'],
]

export const DATE_RE = /^\d{4,}-\d{2}-\d{2}$/
export const TIME_RE = /^\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?$/
export const TZ_RE = /(?:Z|[+-]\d{2}(?::?\d{2}(?::?\d{2})?)?)$/i

/** Splits a date or time into its parts; undefined for a text in another form. */
export function splitTemporal(text: string, typeName: string): TemporalParts | undefined {
  const type = baseType(typeName)
  let rest = text.trim()
  if (type === 'date') return DATE_RE.test(rest) ? { date: rest, time: '', tz: '' } : undefined
  const tz = hasOffset(type) ? (TZ_RE.exec(rest)?.[0] ?? '') : ''
  rest = rest.slice(0, rest.length - tz.length).trimEnd()
  if (type === 'time' || type === 'timetz') {
    return TIME_RE.test(rest) ? { date: '', time: rest, tz } : undefined
  }
  const [, date = '', time = ''] = /^([^ T]+)[ T](.+)$/.exec(rest) ?? []
  return DATE_RE.test(date) && TIME_RE.test(time) ? { date, time, tz } : undefined
}

export function joinTemporal({ date, time, tz }: TemporalParts, typeName: string): string {
  const full = normaliseTime(time)
  switch (baseType(typeName)) {
    case 'date':
      return date
    case 'time':
      return full
    case 'timetz':
      return full + tz
    case 'timestamptz':
      return `${date} ${full}${tz}`.trim()
    default:
      return `${date} ${full}`.trim()
  }
}

export function normaliseTime(time: string): string {
  return /^\d{2}:\d{2}$/.test(time) ? `${time}:00` : time
}

/** Returns what is wrong with the text; undefined when nothing is known to be. */
export function checkTemporal(typeName: string, text: string): string | undefined {
  if (SPECIAL_TEMPORAL.includes(text.trim().toLowerCase())) return undefined
  const type = baseType(typeName)
  const parts = splitTemporal(text, type)
  if (!parts) return `Not a recognised ${type} — the server will try to parse it`
  const { date, time } = parts
  if (date && !isCalendarDate(date)) return `${date} is not a real calendar date`
  return time && !isTimeOfDay(time) ? `${time} is not a valid time` : undefined
}

export function nowText(typeName: string, now = new Date()): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const year = String(now.getFullYear()).padStart(4, '0')
  return joinTemporal(
    {
      date: `${year}-${two(now.getMonth() + 1)}-${two(now.getDate())}`,
      time: [now.getHours(), now.getMinutes(), now.getSeconds()].map(two).join(':'),
      tz: localOffset(now),
    },
    typeName,
  )
}

/** Returns the text for the browser's date picker, which takes three digits of a second; empty without a date. */
export function toDatetimeLocal(text: string, typeName: string): string {
  const parts = splitTemporal(text, typeName)
  if (!parts?.date) return ''
  const time = normaliseTime(parts.time).replace(/(\.\d{3})\d+$/, '$1')
  return `${parts.date}T${time}`
}

export function fromDatetimeLocal(value: string, tz: string, typeName: string): string {
  const [date = '', time = ''] = value.split('T')
  return joinTemporal({ date, time, tz }, typeName)
}

/** Returns the picked time. If its fraction was not changed, it keeps the microseconds that a picker does not show. */
export function withOwnFraction(picked: string, own: string): string {
  const [clock = '', fraction = ''] = normaliseTime(picked).split('.')
  const [, ownFraction = ''] = own.split('.')
  const isLeftAlone = Number(`0.${fraction}`) === Number(`0.${ownFraction.slice(0, 3)}`)
  const kept = isLeftAlone ? ownFraction : fraction
  return kept === '' ? clock : `${clock}.${kept}`
}

/**
 * Returns the offset for a moment that was picked in place of `draft`. That of the old day may be an hour off on the new
 * one. The cell showed a time of the session's zone, whose offsets only the server knows: without any, it takes the
 * right one. An offset that the user typed stays.
 */
export function pickedOffset(moment: string, draft: string, shown: string): string {
  const before = splitTemporal(draft, 'timestamptz')
  if (!before) return localOffsetAt(moment)
  if (before.tz === offsetOf(shown, 'timestamptz')) return ''
  const isLocal = before.tz === localOffsetAt(`${before.date}T${before.time}`)
  return isLocal ? localOffsetAt(moment) : before.tz
}

function localOffsetAt(moment: string): string {
  const date = new Date(moment)
  return Number.isNaN(date.getTime()) ? '' : localOffset(date)
}

export function formatOffset(minutesEast: number): string {
  const [hours, minutes] = [Math.floor(Math.abs(minutesEast) / 60), Math.abs(minutesEast) % 60]
  const two = (value: number) => String(value).padStart(2, '0')
  return `${minutesEast < 0 ? '-' : '+'}${two(hours)}${minutes === 0 ? '' : `:${two(minutes)}`}`
}

export function localOffset(now = new Date()): string {
  return formatOffset(-now.getTimezoneOffset())
}

export function offsetOf(text: string, typeName: string): string {
  return splitTemporal(text, typeName)?.tz ?? ''
}

export function localZoneLabel(now = new Date()): string {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
  return `UTC${localOffset(now)}${timeZone ? ` (${timeZone})` : ''}`
}

export function hasOffset(typeName: string): boolean {
  return ['timetz', 'timestamptz'].includes(baseType(typeName))
}

function isCalendarDate(date: string): boolean {
  const [year = 0, month = 0, day = 0] = date.split('-').map(Number)
  const isLeap = year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0)
  const days = [31, isLeap ? 29 : 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31][month - 1] ?? 0
  return day >= 1 && day <= days
}

function isTimeOfDay(time: string): boolean {
  const [hours = 0, minutes = 0, seconds = 0] = time.replace(/\..*/, '').split(':').map(Number)
  if (hours === 24) return minutes === 0 && seconds === 0
  return hours < 24 && minutes < 60 && seconds < 60
}
