// Is a typed value the one that the cell already holds?

import { minifyJson } from '../../../shared/json-text'
import { cellToText } from '../tables/cell-to-text'

export function isNoopEdit(before: unknown, after: string | null, type?: string): boolean {
  const text = cellToText(before)
  if (text === null || after === null) return text === after
  return isDocument(type) ? compactJson(text) === compactJson(after) : text === after
}

function isDocument(type = ''): boolean {
  return /^jsonb?(?:\(.*\))?$/i.test(type.trim())
}

const compactJson = (text: string) => minifyJson(text) ?? text
