// Writes values that arrive in the forms of the user's settings as they come without any: dates year first, bytes
// in hex. The server computes the user's statement under these settings, so that a SELECT finds the rows that a
// DELETE with the same condition removes; only the texts that it sends are changed here.

import { zoneOffsets } from '../zone-offsets'

export type Rewrite = (text: string) => string

export interface OutputSettings {
  readonly dateStyle: string // such as "German, DMY"
  readonly intervalStyle: string
  readonly timeZone: string
}

/** Returns what writes the values of a type in their usual form; undefined when they have it. */
export function fixedForms(settings: OutputSettings): (typeOid: number) => Rewrite | undefined {
  const { dateStyle, intervalStyle } = settings
  const writeDates = dateStyle.startsWith('ISO') ? undefined : datesWriter(settings)
  const hasOtherIntervals = intervalStyle !== 'postgres'
  return (oid) => {
    if (oid === BYTEA) return hexBytes
    if (oid === BYTEAS) return (text) => withItems(text, hexItem)
    if (hasOtherIntervals && oid === INTERVAL) return usualInterval
    if (hasOtherIntervals && oid === INTERVALS) return (text) => withItems(text, rewriteItem)
    if (DATES.has(oid)) return writeDates
    if (oid < FIRST_CUSTOM) return undefined
    // Only a composite has fields of other types; the text of an extension's own type stays as it is.
    return writeDates && ((text) => (/^(?:\{")?\(/.test(text) ? writeDates(text) : text))
  }
}

const BYTEA = 17
const BYTEAS = 1001
const INTERVAL = 1186
const INTERVALS = 1187
const FIRST_CUSTOM = 16_384
const DATES = new Set([
  ...[1082, 1114, 1184, 1182, 1115, 1185], // date, timestamp, timestamptz, and lists of them
  ...[3908, 3909, 3910, 3911, 3912, 3913, 4533, 4534, 4535], // ranges
  ...[2249, 2287], // rows without a type
])

/** 'a\\\001' is what a session with `bytea_output = escape` sends; in hex, a value begins with \x. */
function hexBytes(text: string): string {
  if (text.startsWith('\\x')) return text
  const bytes = text.replace(/\\(\\|[0-7]{3})/g, (_, code: string) =>
    code === '\\' ? code : String.fromCharCode(parseInt(code, 8)),
  )
  return `\\x${Buffer.from(bytes, 'latin1').toString('hex')}`
}

const START = '(?<![^[({,"\\\\])' // of the value, or of one within a list, a range or a row
const END = '(?![^\\])},"\\\\])'
const TIME = '( \\d\\d:\\d\\d:\\d\\d(?:\\.\\d+)?)'
// A zone that the user gave as an offset alone has no name: only the blank before it is there.
const ZONE = '(?: (?!BC\\b)([A-Za-z]+|[+-]\\d[\\d:]*|(?= BC|[\\])},"\\\\]|$)))?( BC)?'
const IN_DIGITS = new RegExp(
  `${START}(\\d\\d)([-/.])(\\d\\d)\\2(\\d{4,})${TIME}?${ZONE}${END}`,
  'g',
)
const IN_WORDS = new RegExp(
  `${START}[A-Z][a-z]{2} (?:(\\d\\d) )?([A-Z][a-z]{2})(?: (\\d\\d))?${TIME} (\\d{4,})${ZONE}${END}`,
  'g',
)
const MONTHS = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ')

function datesWriter({ dateStyle, timeZone }: OutputSettings): Rewrite {
  const isDayFirst = dateStyle.startsWith('German') || dateStyle.endsWith('DMY')
  const offsetOf = offsetsIn(timeZone)
  const write = (whole: string, parts: (string | undefined)[]) => {
    const [year, month, day, time = '', zone, era = ''] = parts
    const date = `${year}-${month}-${day}`
    const offset = zone === undefined ? '' : offsetOf(`${date}T${time.trim()}`, zone)
    return offset === undefined ? whole : `${date}${time}${offset}${era}`
  }
  return (text) =>
    text
      .replace(IN_DIGITS, (whole, one, _sign, two, year, time, zone, era) => {
        const [month, day] = isDayFirst ? [two, one] : [one, two]
        return write(whole, [year, month, day, time, zone, era])
      })
      .replace(IN_WORDS, (whole, before, name, after, time, year, zone, era) => {
        const month = String(MONTHS.indexOf(name) + 1).padStart(2, '0')
        return write(whole, [year, month, before ?? after, time, zone, era])
      })
}

/** Undefined for a zone that only the server knows: the value then stays as it came. */
function offsetsIn(timeZone: string): (local: string, zone: string) => string | undefined {
  let offsetAt: ((milliseconds: number) => { readonly seconds: number }) | undefined
  try {
    new Intl.DateTimeFormat('en', { timeZone })
    offsetAt = zoneOffsets(timeZone)
  } catch {
    // Zones with an offset in place of a name need none.
  }
  // Such an offset counts westwards: +05:30 is five and a half hours behind.
  const [, west, ofZone = ''] = /^([+-]?)(\d\d?(?::\d\d)*)$/.exec(timeZone) ?? []
  return (local, zone) => {
    if (zone === '') {
      return ofZone && `${west === '-' ? '+' : '-'}${ofZone.replace(/^\d(?!\d)/, '0$&')}`
    }
    const [, sign, hours, minutes] = /^([+-])(\d\d):?(\d\d)?/.exec(zone) ?? []
    if (sign !== undefined) return `${sign}${hours}${minutes ? `:${minutes}` : ''}`
    const asUtc = Date.parse(`${local}Z`)
    if (!offsetAt || Number.isNaN(asUtc)) return undefined
    const offsets = [asUtc - DAY_MS, asUtc + DAY_MS].map((moment) => offsetAt(moment).seconds)
    const fitting = offsets.filter(
      (seconds) => offsetAt(asUtc - seconds * 1_000).seconds === seconds,
    )
    if (fitting.length === 0) return undefined
    // An hour that comes twice, when the clocks are set back, is told apart by the name of the time.
    return offsetText(SUMMER_TIME.test(zone) ? Math.max(...fitting) : Math.min(...fitting))
  }
}

const DAY_MS = 86_400_000
const SUMMER_TIME = /DT$|^(?:CE|EE|WE|B|I)ST$/

function offsetText(seconds: number): string {
  const parts = [3_600, 60, 1].map((unit, index) => {
    const count = Math.floor(Math.abs(seconds) / unit)
    return String(index === 0 ? count : count % 60).padStart(2, '0')
  })
  while (parts.length > 1 && parts.at(-1) === '00') parts.pop()
  return `${seconds < 0 ? '-' : '+'}${parts.join(':')}`
}

const ITEM = /"(?:[^"\\]|\\.)*"|[^{},"]+/g

/** Rewrites the items of a list, which may begin with its bounds: [2:3]={a,b} */
function withItems(list: string, rewrite: Rewrite): string {
  const start = list.indexOf('{')
  return list.slice(0, start) + list.slice(start).replace(ITEM, rewrite)
}

function hexItem(item: string): string {
  if (item === 'NULL') return item
  const bytes = hexBytes(item.replace(/^"|"$/g, '').replace(/\\(.)/g, '$1'))
  return `"\\${bytes}"`
}

function rewriteItem(item: string): string {
  if (item === 'NULL') return item
  const interval = usualInterval(item.replaceAll('"', ''))
  return interval.includes(' ') ? `"${interval}"` : interval
}

interface Interval {
  readonly months: number
  readonly days: number
  readonly time: string // with its sign: -04:05:06.7
}

/** Writes an interval of any style as `1 year 2 mons -3 days +04:05:06`. */
function usualInterval(text: string): string {
  if (text.endsWith('infinity')) return text
  const interval = /^P/.test(text)
    ? ofLetters(text)
    : /^@/.test(text)
      ? ofWords(text)
      : ofDigits(text)
  if (!interval) return text
  const { months, days, time } = interval
  const years = Math.trunc(months / 12)
  let written = ''
  let isAfterNegative = false
  const counts = { year: years, mon: months % 12, day: days }
  for (const [unit, count] of Object.entries(counts)) {
    if (count === 0) continue
    const sign = isAfterNegative && count > 0 ? '+' : ''
    written += `${written && ' '}${sign}${count} ${unit}${count === 1 ? '' : 's'}`
    isAfterNegative = count < 0
  }
  if (!/[1-9]/.test(time)) return written || '00:00:00'
  const sign = time.startsWith('-') ? '-' : isAfterNegative ? '+' : ''
  return `${written && `${written} `}${sign}${time.replace('-', '')}`
}

/** P1Y2M-3DT4H5M6.7S */
function ofLetters(text: string): Interval | undefined {
  const number = '(-?[\\d.]+)'
  const date = `(?:${number}Y)?(?:${number}M)?(?:${number}D)?`
  const time = `(?:T(?:${number}H)?(?:${number}M)?(?:${number}S)?)?`
  const found = new RegExp(`^P${date}${time}$`).exec(text)
  return found ? fromCounts(found.slice(1)) : undefined
}

/** @ 1 year 2 mons 3 days 4 hours 5 mins 6.7 secs ago */
function ofWords(text: string): Interval {
  const isAgo = text.endsWith(' ago')
  const counts = ['year', 'mon', 'day', 'hour', 'min', 'sec'].map((unit) => {
    const [, count] = new RegExp(`(-?[\\d.]+) ${unit}`).exec(text) ?? []
    if (count === undefined || !isAgo) return count
    return count.startsWith('-') ? count.slice(1) : `-${count}`
  })
  return fromCounts(counts)
}

/** +1-2 -3 +4:05:06.7 */
function ofDigits(text: string): Interval {
  let interval: Interval = { months: 0, days: 0, time: '00:00:00' }
  for (const part of text.split(' ')) {
    const isNegative = part.startsWith('-')
    const digits = part.replace(/^[+-]/, '')
    if (digits.includes(':')) {
      interval = { ...interval, time: (isNegative ? '-' : '') + digits.replace(/^\d:/, '0$&') }
    } else if (digits.includes('-')) {
      const [years = 0, months = 0] = digits.split('-').map(Number)
      const count = years * 12 + months
      interval = { ...interval, months: isNegative ? -count : count }
    } else interval = { ...interval, days: Number(part) }
  }
  return interval
}

function fromCounts(counts: readonly (string | undefined)[]): Interval {
  const [years, months, days, hours, minutes, seconds] = counts.map((count = '0') => count)
  const parts = [hours!, minutes!, seconds!]
  const isNegative = parts.some((part) => part.startsWith('-'))
  const [hour, minute, second] = parts.map((part) =>
    part.replace('-', '').replace(/^\d(?!\d)/, '0$&'),
  )
  return {
    months: Number(years) * 12 + Number(months),
    days: Number(days),
    time: `${isNegative ? '-' : ''}${hour}:${minute}:${second}`,
  }
}
