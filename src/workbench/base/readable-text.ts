// Shortens a long text that a server wrote. Megabytes of it would halt the window while they are searched and
// drawn; the beginning says what happened, the end where.

const MOST_CHARS = 5_000

export function isReadable(text: string, mostChars = MOST_CHARS): boolean {
  return text.length <= mostChars
}

export function readableText(text: string, mostChars = MOST_CHARS): string {
  if (isReadable(text, mostChars)) return text
  const tail = Math.round(mostChars / 5)
  const note = `[… ${(text.length - mostChars).toLocaleString('en-US')} characters left out …]`
  return `${text.slice(0, mostChars - tail)}\n${note}\n${text.slice(-tail)}`
}
