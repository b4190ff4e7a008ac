// What kind of values does a type hold? This decides how a default is written, and how a column is converted
// to another type.

import { quoteIdent } from '../../../shared/sql/postgres-names'
import { checkType } from './check-type'

type TypeCategory = 'text' | 'number' | 'boolean' | 'datetime' | 'json' | 'uuid' | 'other'

const CATEGORIES: readonly (readonly [TypeCategory, RegExp])[] = [
  ['other', /\]$/], // arrays
  ['text', /^(text|varchar|character varying|char|character|bpchar|citext|name)\b/],
  [
    'number',
    /^(smallint|integer|int|int2|int4|int8|bigint|numeric|decimal|real|float|float4|float8|double precision|serial|bigserial|smallserial|money)\b/,
  ],
  ['boolean', /^(bool|boolean)\b/],
  ['datetime', /^(date|time|timestamp|timestamptz|timetz|interval)\b/],
  ['json', /^(json|jsonb)\b/],
  ['uuid', /^uuid$/],
]

export function typeCategory(type: string): TypeCategory {
  const name = type.trim().toLowerCase()
  return CATEGORIES.find(([, names]) => names.test(name))?.[0] ?? 'other'
}

/**
 * How to turn the values of a column into its new type, where the server would not do it by itself. Null
 * when nothing has to be said.
 */
export function suggestUsing(column: string, from: string, to: string): string | null {
  const category = typeCategory(to)
  if (baseType(from) === baseType(to) || category === 'text') return null
  // A conversion that is spelled out would cut long texts without an error.
  if (isArray(from) && isArray(to) && typeCategory(elementType(to)) === 'text') return null
  if (category !== 'other' && category === typeCategory(from)) return null
  return `${quoteIdent(column)}::${checkType(to)}`
}

const isArray = (type: string) => ARRAY_ENDS.test(type)
const elementType = (type: string) => type.replace(ARRAY_ENDS, '')
const ARRAY_ENDS = /(?<![\]\s])(?:\s*\[\d*\])+\s*$/

/** Without lengths and precisions: these are changed without a conversion. */
function baseType(type: string): string {
  return type
    .toLowerCase()
    .replace(/\([^()]*\)/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
}
