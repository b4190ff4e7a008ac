// Replaces "now" in a query by a fixed time. Between a search and the deletion of what it found, "the last 15
// minutes" would otherwise have moved on to other documents.

import { jsonTokens } from '../../../shared/json-text'

interface OpenPart {
  readonly name: string | undefined
  readonly places: Map<string, number> // where the values of its members are among the tokens
}

/** Returns the JSON text of a query with the times that it meant at this moment; unchanged without moving times. */
export function withFixedTimes(query: string, atMs: number): string {
  if (!/\bnow\b/.test(query)) return query
  const moment = new Date(atMs).toISOString()
  const tokens = jsonTokens(query)
  const open: OpenPart[] = []
  let name: string | undefined
  for (const [place, token] of tokens.entries()) {
    if (token === '{' || token === '[') open.push({ name, places: new Map() })
    else if (token === '}' || token === ']') {
      const part = open.pop()!
      if (part.name === 'query_string') fixQueryString(tokens, part.places.get('query'), moment)
      else tokens[place] = fixBounds(tokens, part.places, moment) + token
    } else if (tokens[place + 1] === ':') {
      name = JSON.parse(token) as string
      open.at(-1)!.places.set(name, place + 2)
    }
  }
  const fixed = tokens.join('')
  return fixed === jsonTokens(query).join('') ? query : fixed
}

const BOUNDS = ['gte', 'gt', 'lte', 'lt', 'from', 'to']
const ISO_FORMAT = 'strict_date_optional_time'

/** Fixes the bounds of a range. Returns the date format to add to it, since a field may have one of its own. */
function fixBounds(tokens: string[], places: ReadonlyMap<string, number>, moment: string): string {
  const texts = BOUNDS.flatMap((bound) => places.get(bound) ?? []).filter((place) =>
    tokens[place]!.startsWith('"'),
  )
  const moving = texts.filter((place) => /^"now(?:[-+/]|"$)/.test(tokens[place]!))
  for (const place of moving) {
    tokens[place] = JSON.stringify(fixedTime(JSON.parse(tokens[place]!) as string, moment))
  }
  const format = places.get('format')
  if (moving.length === 0) return ''
  if (format !== undefined) {
    tokens[format] = JSON.stringify(`${ISO_FORMAT}||${JSON.parse(tokens[format]!)}`)
    return ''
  }
  // The other bound may be written in the format of the field.
  return moving.length === texts.length ? `,"format":"${ISO_FORMAT}"` : ''
}

/** Fixes the bounds in a query_string: "now" is only a bound behind a bracket, TO or a comparison. */
function fixQueryString(tokens: string[], place: number | undefined, moment: string): void {
  if (place === undefined || !tokens[place]!.startsWith('"')) return
  const text = JSON.parse(tokens[place]!) as string
  const fixed = text.replace(/"(?:[^"\\]|\\.)*"|\bnow[-+/\w]*/g, (found, start: number) => {
    const time = found.replaceAll('"', '')
    const isBound = /(?:[[{<>=]|\bTO) *$/.test(text.slice(Math.max(0, start - 5), start))
    return isBound && /^now(?:[-+/]|$)/.test(time) ? `"${fixedTime(time, moment)}"` : found
  })
  tokens[place] = JSON.stringify(fixed)
}

function fixedTime(time: string, moment: string): string {
  return time === 'now' ? moment : `${moment}||${time.slice('now'.length)}`
}
