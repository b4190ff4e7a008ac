// Before an edited row is written, its old values are compared with what the database holds, so that
// nobody's change is overwritten unseen. Which columns can be compared, and how is that written?

import type { SqlDialect } from '../engines/sql-dialect'

export interface EditGuard {
  readonly column: string
  readonly type?: string | undefined // as the result names it
  readonly value: string | null // as the user saw it
  readonly noEquality?: boolean | undefined
}

export type GuardPlan = 'skip' | 'eq' | 'json-cast'

export const MAX_GUARD_CHARS = 64 * 1024

/** A column is left out when its text form does not say for certain what the row holds. */
export function planGuard(
  engine: string,
  { type, value, noEquality }: Omit<EditGuard, 'column'>,
): GuardPlan {
  if (noEquality || (value !== null && value.length > MAX_GUARD_CHARS)) return 'skip'
  const { base, isArray } = parseType(type)
  const isBinary = value !== null && /^\\x[0-9a-f]*$/i.test(value)
  switch (engine) {
    case 'postgres':
      // jsonb has no NUL, so such a document could never be changed or deleted.
      if (base === 'json') return isArray || value?.includes('\\u0000') ? 'skip' : 'json-cast'
      return POSTGRES_WITHOUT_EQUALITY.test(base) || POSTGRES_NAMES_OF_IDS.test(base)
        ? 'skip'
        : 'eq'
    case 'mysql':
      return isBinary || MYSQL_INEXACT.test(base) ? 'skip' : 'eq'
    case 'sqlite':
      return isBinary || SQLITE_INEXACT.test(base) ? 'skip' : 'eq'
    default:
      return 'skip'
  }
}

/** True for a NULL only where the old value was NULL too. */
export function guardPredicate(
  { engine, quoteIdent }: SqlDialect,
  column: string,
  plan: Exclude<GuardPlan, 'skip'>,
  placeholder: string,
): string {
  const name = quoteIdent(column)
  if (engine === 'mysql') return `${name} <=> ${placeholder}`
  if (engine === 'sqlite') {
    return `(${name} IS ${placeholder} OR CAST(${name} AS TEXT) IS ${placeholder})`
  }
  const cast = plan === 'json-cast' ? '::jsonb' : ''
  return `${name}${cast} IS NOT DISTINCT FROM ${placeholder}${cast}`
}

const POSTGRES_WITHOUT_EQUALITY =
  /^(?:jsonpath|pg_snapshot|txid_snapshot|refcursor|xml|point|lseg|box|path|polygon|circle|line|record)$/
// Compared as numbers, which their texts are not.
const POSTGRES_NAMES_OF_IDS =
  /^reg(?:class|collation|config|dictionary|namespace|oper|operator|proc|procedure|role|type)$/
const MYSQL_INEXACT =
  /^(?:json|float|double|real|bit|geometry|point|linestring|polygon|multi\w+|geometrycollection|\w*blob|binary|varbinary)$/
const SQLITE_INEXACT = /^(?:real|float|double|double precision|blob|bytea)$/

/** numeric(10,2) is numeric; int4[] and _int4 are arrays of int4. */
function parseType(type = ''): { base: string; isArray: boolean } {
  const name = type
    .toLowerCase()
    .replace(/\(.*\)/, '')
    .trim()
  const base = name.endsWith('[]') ? name.slice(0, -2) : name.replace(/^_/, '')
  return { base, isArray: base !== name }
}
