// Numbers, truth values, labels and UUIDs as texts: which ones does the server take?

import { baseType } from './type-name'
import { checkTemporal } from './temporal-text'

export const INT_RE = /^[+-]?\d+$/
export const NUM_RE = /^[+-]?(?:(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?|nan|inf(?:inity)?)$/i
export const UUID_RE = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i

/** Returns what is wrong with the text; undefined when nothing is known to be. */
export function validateScalar(
  typeName: string | undefined,
  text: string,
  enumLabels?: readonly string[],
): string | undefined {
  if (enumLabels?.length) {
    return enumLabels.includes(text) ? undefined : `"${text}" is not one of the enum labels`
  }
  const type = baseType(typeName)
  switch (type) {
    case 'int2':
    case 'int4':
    case 'int8':
    case 'smallint':
    case 'integer':
    case 'bigint':
      return INT_RE.test(text.trim()) ? undefined : 'Expected a whole number'
    case 'float4':
    case 'float8':
    case 'numeric':
    case 'real':
    case 'double precision':
    case 'decimal':
      return NUM_RE.test(text.trim()) ? undefined : 'Expected a number'
    case 'bool':
    case 'boolean':
      return parseBool(text) === undefined ? 'Expected true or false' : undefined
    case 'uuid':
      return isUuid(text.trim())
        ? undefined
        : 'Expected a UUID like 123e4567-e89b-12d3-a456-426614174000'
    case 'date':
    case 'time':
    case 'timetz':
    case 'timestamp':
    case 'timestamptz':
      return checkTemporal(type, text)
    default:
      return undefined
  }
}

/** Reads a truth value, or null for NULL; undefined for any other text. */
export function parseBool(text: string | null): boolean | null | undefined {
  if (text === null) return null
  const word = text.trim().toLowerCase()
  if (['t', 'true', 'y', 'yes', 'on', '1'].includes(word)) return true
  return ['f', 'false', 'n', 'no', 'off', '0'].includes(word) ? false : undefined
}

const BOOL_CYCLE = [null, true, false]

export function cycleBool(state: boolean | null, backwards = false): boolean | null {
  const place = BOOL_CYCLE.indexOf(state) + (backwards ? -1 : 1)
  return BOOL_CYCLE.at(place % BOOL_CYCLE.length) ?? null
}

export function isUuid(text: string): boolean {
  return UUID_RE.test(text)
}

export function generateUuid(): string {
  return crypto.randomUUID()
}
