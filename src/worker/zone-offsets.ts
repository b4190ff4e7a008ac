// How far is a time zone from UTC at a given moment? A column asks this for every cell, so the last answer
// is kept for moments close by.

export interface ZoneOffset {
  readonly seconds: number
  readonly text: string // +02, or +05:30
}

const LONGEST_MS = 8.64e15 // the end of JavaScript's calendar, a little before that of the databases
const STEP_MS = 15 * 60_000 // clocks change at a quarter of an hour

export function zoneOffsets(timeZone: string): (milliseconds: number) => ZoneOffset {
  const format = formatFor(timeZone)
  let step: number | undefined
  let offset: ZoneOffset = { seconds: 0, text: '+00' }
  return (milliseconds) => {
    const wanted = Math.floor(milliseconds / STEP_MS)
    if (wanted === step) return offset
    step = wanted
    const moment = Math.min(Math.max(milliseconds, -LONGEST_MS), LONGEST_MS)
    const name = format.formatToParts(moment).find(({ type }) => type === 'timeZoneName')?.value
    const [, sign = '+', hours = '00', minutes = '00', seconds = '00'] =
      /^GMT([+-])(\d\d):(\d\d)(?::(\d\d))?$/.exec(name ?? '') ?? []
    const length = Number(hours) * 3_600 + Number(minutes) * 60 + Number(seconds)
    offset = {
      seconds: sign === '-' ? -length : length,
      text: `${sign}${hours}${minutes === '00' ? '' : `:${minutes}`}`,
    }
    return offset
  }
}

/**
 * Returns the formatter of a zone. For a zone that only DuckDB knows it is that of UTC, which is right
 * everywhere.
 */
function formatFor(timeZone: string): Intl.DateTimeFormat {
  try {
    return new Intl.DateTimeFormat('en', { timeZone, timeZoneName: 'longOffset' })
  } catch {
    return formatFor('UTC')
  }
}
