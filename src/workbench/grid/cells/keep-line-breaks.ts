// Keeps the line breaks of a value that is edited. A browser's field turns them all into \n, but what the user
// did not type must stay as it is stored.

export function keepLineBreaks(before: string, typed: string): string {
  if (!before.includes('\r')) return typed
  const shown = withPlainBreaks(before)
  const shorter = Math.min(shown.length, typed.length)
  let start = 0
  while (start < shorter && shown[start] === typed[start]) start++
  let end = 0
  while (end < shorter - start && shown.at(-1 - end) === typed.at(-1 - end)) end++

  const ownBreak = before.includes('\r\n') ? '\r\n' : '\r'
  const middle = typed.slice(start, typed.length - end).replaceAll('\n', ownBreak)
  return (
    before.slice(0, placeOf(before, start)) +
    middle +
    before.slice(placeOf(before, shown.length - end))
  )
}

/** Returns the text as a browser's field shows it. */
export function withPlainBreaks(text: string): string {
  return text.replace(/\r\n?/g, '\n')
}

/** Returns where a character of the shown text stands in the original. */
function placeOf(original: string, shownAt: number): number {
  let at = 0
  for (let passed = 0; passed < shownAt; passed++) at += original.startsWith('\r\n', at) ? 2 : 1
  return at
}
