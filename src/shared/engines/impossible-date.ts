/**
 * Whether a text begins with a day that no calendar has, such as 0000-00-00. MySQL's columns may hold one, but
 * in its strict mode a comparison with it is an error.
 */
export function isImpossibleDate(text: unknown): text is string {
  const [, year, month, day] =
    (typeof text === 'string' && /^(\d{4})-(\d\d)-(\d\d)(?!\d)/.exec(text)) || []
  if (year === undefined) return false
  const time = Date.UTC(2000 + (Number(year) % 400), Number(month) - 1, Number(day))
  return new Date(time).toISOString().slice(5, 10) !== `${month}-${day}`
}
