// A cell as the text that is edited, copied and compared. Most drivers deliver the server's own text; only
// numbers, truth values and documents arrive as values.

import { jsonText } from '../../shared/engines/cell-text'

export function cellToText(value: unknown, typeName = ''): string | null {
  if (value === null || value === undefined) return null
  if (typeof value === 'object') return structuredText(value)
  return /^jsonb?$/i.test(typeName.trim()) ? documentText(value) : String(value)
}

/** Writing out a large document takes longer than a frame, and every step through the grid asks for it. */
function structuredText(value: object): string {
  const text = longTexts.get(value) ?? jsonText(value)
  if (text.length > LONG_TEXT_CHARS) longTexts.set(value, text)
  return text
}

const LONG_TEXT_CHARS = 10_000
const longTexts = new WeakMap<object, string>()

/** A driver may also have left the document as its text, which must not become a string within JSON. */
function documentText(value: unknown): string {
  if (typeof value === 'string' && isDocument(value)) return value
  return jsonText(value)
}

function isDocument(text: string): boolean {
  try {
    return typeof JSON.parse(text) !== 'string'
  } catch {
    return false
  }
}
