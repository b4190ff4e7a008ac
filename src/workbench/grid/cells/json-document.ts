// A JSON document whose parts can be changed one by one. Its numbers keep the digits in which they were
// written: JavaScript's own would round long ones, and the rounded number would be saved.

import { parseJson } from './json-fault'

class JsonNumber {
  constructor(readonly text: string) {}
}

/** An object of JavaScript would move names that are numbers to the front, and a `json` column keeps their order. */
export type JsonObject = ReadonlyMap<string, JsonValue>
export type JsonValue = null | boolean | string | JsonNumber | JsonValue[] | JsonObject
export type JsonPath = readonly (string | number)[]

const DEEPEST = 500 // levels: every function on a document calls itself once a level, and the stack is limited

/** Parses a JSON text; undefined for a text that is no JSON or is nested too deeply. */
export function readJson(text: string): JsonValue | undefined {
  if (!parseJson(text).ok) return undefined
  let at = 0
  try {
    return readValue(0)
  } catch {
    return undefined
  }

  // The text is known to be valid JSON here.
  function readValue(depth: number): JsonValue {
    if (depth > DEEPEST) throw new RangeError('The document is nested too deeply.')
    const token = nextToken()
    if (token === '[') {
      const items: JsonValue[] = []
      while (!isNext(']')) items.push(readValue(depth + 1))
      return items
    }
    if (token === '{') {
      const members = new Map<string, JsonValue>()
      while (!isNext('}')) {
        const key = JSON.parse(nextToken()) as string
        members.set(key, readValue(depth + 1))
      }
      return members
    }
    if (token.startsWith('"')) return JSON.parse(token) as string
    return token === 'null'
      ? null
      : token === 'true' || token === 'false'
        ? token === 'true'
        : new JsonNumber(token)
  }

  function isNext(closing: string): boolean {
    skipSeparators()
    if (text[at] !== closing) return false
    at++
    return true
  }

  function nextToken(): string {
    skipSeparators()
    const start = at++
    const first = text[start]!
    if (first === '"') {
      for (; text[at] !== '"'; at++) if (text[at] === '\\') at++
      at++
    } else if (first !== '[' && first !== '{') {
      while (/[-+.\w]/.test(text[at] ?? '')) at++
    }
    return text.slice(start, at)
  }

  function skipSeparators(): void {
    while (/[\s,:]/.test(text[at] ?? '')) at++
  }
}

export function writeJson(value: JsonValue, { isPretty = false } = {}, outer = ''): string {
  if (value instanceof JsonNumber) return value.text
  if (value === null || typeof value !== 'object') return JSON.stringify(value)
  const inner = `${outer}  `
  const colon = isPretty ? ': ' : ':'
  const isArray = Array.isArray(value)
  const parts = isArray
    ? value.map((item) => writeJson(item, { isPretty }, inner))
    : Array.from(
        value,
        ([key, member]) =>
          `${JSON.stringify(key)}${colon}${writeJson(member, { isPretty }, inner)}`,
      )
  const [start, end] = isArray ? '[]' : '{}'
  return isPretty && parts.length > 0
    ? `${start}\n${inner}${parts.join(`,\n${inner}`)}\n${outer}${end}`
    : `${start}${parts.join(',')}${end}`
}

/** Returns a copy of the document with this value at the path. An index equal to a list's length appends it. */
export function jsonSetAt(root: JsonValue, path: JsonPath, value: JsonValue): JsonValue {
  const [step, ...rest] = path
  if (step === undefined) return value
  if (Array.isArray(root)) {
    const items = [...root]
    items[Number(step)] = jsonSetAt(items[Number(step)] ?? null, rest, value)
    return items
  }
  const members = new Map(isObject(root) ? root : [])
  const key = String(step)
  return members.set(key, jsonSetAt(members.get(key) ?? null, rest, value))
}

export function jsonDeleteAt(root: JsonValue, path: JsonPath): JsonValue {
  const [step, ...rest] = path
  if (step === undefined) return root
  const key = String(step)
  const child = Array.isArray(root)
    ? root[Number(step)]
    : isObject(root)
      ? root.get(key)
      : undefined
  if (child === undefined) return root
  if (rest.length > 0) return jsonSetAt(root, [step], jsonDeleteAt(child, rest))
  if (Array.isArray(root)) return root.filter((_, index) => index !== Number(step))
  return new Map([...(root as JsonObject)].filter(([name]) => name !== key))
}

/** Reads a typed value: numbers, true, false, null and quoted texts as JSON, anything else as a text. */
export function parseJsonLeaf(text: string): JsonValue {
  if (text.trim() === '') return ''
  const value = readJson(text)
  return value === undefined || isContainer(value) ? text : value
}

export function jsonLeafText(value: JsonValue): string {
  return writeJson(value)
}

export function isContainer(value: JsonValue): value is JsonValue[] | JsonObject {
  return Array.isArray(value) || isObject(value)
}

function isObject(value: JsonValue): value is JsonObject {
  return value instanceof Map
}
