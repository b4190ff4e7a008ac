// The members of a JSON object, each value as it is written. A query or a document that is put together from
// them keeps every digit of its numbers, which parsing would round.

import { isRecord } from '../../../shared/is-record'
import { jsonTokens } from '../../../shared/json-text'

/**
 * Returns the members of a JSON object, without the blanks in their values. Fails on any other text; of a name that
 * comes twice, the last counts.
 */
export function jsonMembers(json: string): ReadonlyMap<string, string> {
  if (!isRecord(JSON.parse(json))) throw new Error('The text must be a JSON object.')
  const members = new Map<string, string>()
  let name: string | undefined
  let value = ''
  let depth = 0
  const close = () => name !== undefined && members.set(name, value)
  for (const token of jsonTokens(json).slice(1, -1)) {
    if (depth > 0 || (name !== undefined && token !== ',' && token !== ':')) {
      value += token
      if (token === '{' || token === '[') depth++
      else if (token === '}' || token === ']') depth--
    } else if (token === ',') {
      close()
      name = undefined
      value = ''
    } else if (token !== ':') name = JSON.parse(token) as string
  }
  close()
  return members
}

export function jsonOfMembers(members: ReadonlyMap<string, string>): string {
  const written = Array.from(members, ([name, value]) => `${JSON.stringify(name)}:${value}`)
  return `{${written.join(',')}}`
}
