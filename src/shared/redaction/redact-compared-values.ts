// Redacts passwords and keys that a condition compares with a column, however it is written:
// `(("password")::text = 'x'::text)`. A query plan repeats the conditions of its statement in another form.

import { sensitiveKindByName } from '../masking/sensitive-name'
import { writePlaceholder, type Placeholder } from './placeholder'

/** Each text between two of these words belongs to the columns that are named there too. */
const PARTS =
  /('(?:[^'\\]|\\[^]|'')*(?:'|$))|\b(?:and|or|on|when|then|else|select|from|where|join|having|set|values|order|group|limit|union)\b/gi
const NAMES = /[\p{L}_][\p{L}\p{N}_$]*/gu

export function redactComparedValues(sql: string, placeholder: Placeholder): string {
  let redacted = ''
  let copied = 0
  let texts: { start: number; end: number }[] = []
  let names = ''
  let isSecret = false

  const endPart = () => {
    // `BETWEEN 'a' AND 'b'`: the second belongs to the column before the first.
    const named = names.match(NAMES) ?? []
    if (named.length > 0) isSecret = named.some(isSecretName)
    for (const { start, end } of isSecret ? texts : []) {
      redacted += `${sql.slice(copied, start)}'${writePlaceholder(placeholder, sql.slice(start, end))}'`
      copied = end
    }
    texts = []
    names = ''
  }

  let read = 0
  for (const { 0: part, 1: text, index } of sql.matchAll(PARTS)) {
    names += `${sql.slice(read, index)} `
    read = index + part.length
    if (text === undefined) endPart()
    else texts.push({ start: index, end: read })
  }
  names += sql.slice(read)
  endPart()
  return redacted + sql.slice(copied)
}

function isSecretName(name: string): boolean {
  const kind = sensitiveKindByName(name)
  return kind === 'password' || kind === 'secret'
}
