// How long is a span of time? PostgreSQL and DuckDB write "1 year -2 mons 3 days 04:05:06.5", and compare such
// spans as if each month had 30 days.

const DAY = 86_400
const SECONDS: Record<string, number> = { year: 360 * DAY, mon: 30 * DAY, day: DAY }

/** Returns the length in seconds; null for a text that is no interval. */
export function intervalLength(text: string): number | null {
  let length = 0
  const words = text.split(' ')
  for (let i = 0; i < words.length; i++) {
    const word = words[i]!
    const clock = /^([+-]?)(\d+):(\d\d):(\d\d(?:\.\d+)?)$/.exec(word)
    if (clock) {
      const [, sign, hours, minutes, seconds] = clock
      const span = Number(hours) * 3_600 + Number(minutes) * 60 + Number(seconds)
      length += sign === '-' ? -span : span
      continue
    }
    const unit = SECONDS[/^(year|mon|day)(?:th)?s?$/.exec(words[++i] ?? '')?.[1] ?? '']
    if (unit === undefined || !/^[+-]?\d+$/.test(word)) return null
    length += Number(word) * unit
  }
  return length
}
