// Is a typed value the one that the cell already holds?

import { cellToText } from '../tables/cell-to-text'

export function isNoopEdit(before: unknown, after: string | null, type?: string): boolean {
  const text = cellToText(before, type)
  if (text === null || after === null) return text === after
  if (!isDocument(type)) return text === after
  // Long numbers lost digits, or became strings, when the document was loaded: it cannot tell.
  return !/\d{16}/.test(text) && compactJson(text) === compactJson(after)
}

function isDocument(type = ''): boolean {
  return /^jsonb?(?:\(.*\))?$/i.test(type.trim())
}

/** The same JSON without the blanks between its parts; its numbers keep their digits. */
export function compactJson(text: string): string {
  try {
    JSON.parse(text)
  } catch {
    return text
  }
  return text.replace(/("(?:[^"\\]|\\.)*")|\s+/g, '$1')
}
