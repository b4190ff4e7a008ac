// Which moment does a date or time stand for? Servers write some that no browser reads: offsets such as "+00",
// years before Christ, infinity, a time without a day, more than 24 hours.

/** Returns milliseconds since 1970, or since midnight for a time alone. A text without an offset is read as UTC. */
export function temporalValue(value: unknown): number | null {
  if (value instanceof Date) return value.getTime()
  if (typeof value === 'number') return value
  if (typeof value !== 'string' || value === '') return null
  if (value.endsWith('infinity')) return value.startsWith('-') ? -Infinity : Infinity
  const time = readMoment(value) ?? Date.parse(value)
  return Number.isNaN(time) ? null : time
}

function readMoment(text: string): number | undefined {
  const common = text.replace(/ \(?BC\)?/, '')
  const parts = MOMENT.exec(common)
  if (!parts) return undefined
  const [, year, month, day, clock, offset] = parts
  const fullYear = common === text ? Number(year) : 1 - Number(year)
  const midnight = year ? new Date(0).setUTCFullYear(fullYear, Number(month) - 1, Number(day)) : 0
  return midnight + milliseconds(clock) - milliseconds(offset)
}

/** Returns the milliseconds in "10:30:00.5", "-838:59:59" or "+02". */
function milliseconds(clock = '0'): number {
  const [hours = 0, minutes = 0, seconds = 0] = clock.split(':').map(Number)
  const span = (Math.abs(hours) * 3_600 + minutes * 60 + seconds) * 1_000
  return clock.startsWith('-') ? -span : span
}

const MOMENT =
  /^(?:(\d{4,})-(\d\d)-(\d\d))?(?:[ T]?(-?\d+:\d\d(?::\d\d(?:\.\d+)?)?)(?:Z|([+-]\d\d(?::\d\d)*))?)?$/
