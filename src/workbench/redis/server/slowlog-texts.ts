const WORDS_SHOWN = 8

export function commandStart(words: readonly string[]): string {
  if (words.length === 0) return '(empty)'
  return words.slice(0, WORDS_SHOWN).join(' ') + (words.length > WORDS_SHOWN ? ' …' : '')
}

/** "999µs", "12.35ms", "1.50s" */
export function formatMicroseconds(microseconds: number): string {
  if (microseconds < 1_000) return `${microseconds}µs`
  if (microseconds < 1_000_000) return `${(microseconds / 1_000).toFixed(2)}ms`
  return `${(microseconds / 1_000_000).toFixed(2)}s`
}

/** "2023-11-14 22:13:20", in local time. */
export function formatLogTime(secondsSinceEpoch: number): string {
  const time = new Date(secondsSinceEpoch * 1_000)
  const two = (part: number) => String(part).padStart(2, '0')
  const day = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join('-')
  return `${day} ${[time.getHours(), time.getMinutes(), time.getSeconds()].map(two).join(':')}`
}
