// A cell as the text that is edited, copied and compared. Most drivers deliver the server's own text; only
// numbers, truth values and documents arrive as values.

import { jsonText } from '../../shared/engines/cell-text'

export function cellToText(value: unknown, typeName = ''): string | null {
  if (value === null || value === undefined) return null
  if (/^jsonb?$/i.test(typeName.trim())) return documentText(value)
  return typeof value === 'object' ? jsonText(value) : String(value)
}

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
