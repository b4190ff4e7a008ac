// A cell as the text that is edited, copied and compared. Most drivers deliver the server's own text; only
// numbers, truth values and documents arrive as values. In a JSON column a string is the document's own text.

import { jsonText } from '../../../shared/engines/cell-text'

export function cellToText(value: unknown): string | null {
  if (value === null || value === undefined) return null
  return typeof value === 'object' ? structuredText(value) : String(value)
}

/**
 * The JSON text of a value. Long texts are kept: writing one takes longer than a frame, and every step
 * through the grid asks for it.
 */
function structuredText(value: object): string {
  const text = longTexts.get(value) ?? jsonText(value)
  if (text.length > LONG_TEXT_CHARS) longTexts.set(value, text)
  return text
}

const LONG_TEXT_CHARS = 10_000
const longTexts = new WeakMap<object, string>()
