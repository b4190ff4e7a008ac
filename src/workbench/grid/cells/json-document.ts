// A JSON document whose parts can be changed one by one. Its numbers keep the digits in which they were
// written: JavaScript's own would round long ones, and the rounded number would be saved.

import { parseJson } from './json-fault'

export class JsonNumber {
  constructor(readonly text: string) {}
}

export type JsonValue = null | boolean | string | JsonNumber | JsonValue[] | JsonObject
export interface JsonObject {
  [key: string]: JsonValue
}
export type JsonPath = readonly (string | number)[]

const DEEPEST = 500 // whatever works on a document calls itself once a level, and the stack is limited

/** Undefined for a text that is no JSON, or that is nested too deeply to be taken apart. */
export function readJson(text: string): JsonValue | undefined {
  if (!parseJson(text).ok) return undefined
  let at = 0
  try {
    return readValue(0)
  } catch {
    return undefined
  }

  // What follows may trust that the text is JSON.
  function readValue(depth: number): JsonValue {
    if (depth > DEEPEST) throw new RangeError('The document is nested too deeply.')
    const token = nextToken()
    if (token === '[') {
      const items: JsonValue[] = []
      while (!isNext(']')) items.push(readValue(depth + 1))
      return items
    }
    if (token === '{') {
      const object = emptyObject()
      while (!isNext('}')) {
        const key = JSON.parse(nextToken()) as string
        object[key] = readValue(depth + 1)
      }
      return object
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
    : Object.entries(value).map(
        ([key, member]) =>
          `${JSON.stringify(key)}${colon}${writeJson(member, { isPretty }, inner)}`,
      )
  const [start, end] = isArray ? '[]' : '{}'
  return isPretty && parts.length > 0
    ? `${start}\n${inner}${parts.join(`,\n${inner}`)}\n${outer}${end}`
    : `${start}${parts.join(',')}${end}`
}

/** A new document; an index equal to the length appends. */
export function jsonSetAt(root: JsonValue, path: JsonPath, value: JsonValue): JsonValue {
  const [step, ...rest] = path
  if (step === undefined) return value
  if (Array.isArray(root)) {
    const items = [...root]
    items[Number(step)] = jsonSetAt(items[Number(step)] ?? null, rest, value)
    return items
  }
  const members = isObject(root) ? root : emptyObject()
  return withMembers(members, { [step]: jsonSetAt(members[step] ?? null, rest, value) })
}

export function jsonDeleteAt(root: JsonValue, path: JsonPath): JsonValue {
  const [step, ...rest] = path
  if (step === undefined) return root
  const child = Array.isArray(root) ? root[Number(step)] : isObject(root) ? root[step] : undefined
  if (child === undefined) return root
  if (rest.length > 0) return jsonSetAt(root, [step], jsonDeleteAt(child, rest))
  if (Array.isArray(root)) return root.filter((_, index) => index !== Number(step))
  const members = withMembers(root as JsonObject, {})
  delete members[step]
  return members
}

/** Numbers, true, false, null and quoted texts are what they look like; anything else is a text. */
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
  return (
    typeof value === 'object' &&
    value !== null &&
    !Array.isArray(value) &&
    !(value instanceof JsonNumber)
  )
}

/** Without a prototype, a member may be named `__proto__` like any other. */
function emptyObject(): JsonObject {
  return Object.create(null) as JsonObject
}

function withMembers(members: JsonObject, changed: JsonObject): JsonObject {
  const copy = emptyObject()
  for (const source of [members, changed]) {
    for (const key of Object.keys(source)) copy[key] = source[key]!
  }
  return copy
}
