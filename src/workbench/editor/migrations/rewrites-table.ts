// Does PostgreSQL write the whole table anew for this change of a column? Nobody can use the table while it
// does.

import { tokenize } from '../../../shared/sql/tokenize'
import type { ColumnDefinition } from './parse-ddl'
import type { KnownTables } from './known-tables'

/**
 * Returns why a new column rewrites the table, or undefined when PostgreSQL only notes the column in its
 * catalog.
 */
export function addColumnRewrite(
  { type, defaultValue, generated }: ColumnDefinition,
  known: KnownTables,
): string | undefined {
  if (/^(?:small|big)?serial[248]?$/i.test(type)) return `each row gets a number of its own`
  if (generated === 'identity') return 'each row gets a number of its own'
  if (generated === 'stored') return 'each row gets its computed value'
  if (known.isDomain(type)) return `the domain ${type} may have a rule that each row must meet`
  const volatile = defaultValue && volatileFunction(defaultValue, known)
  return volatile ? `${volatile}() gives each row a value of its own` : undefined
}

// The server's volatile functions that are likely in a default. The schema knows those of the user.
const VOLATILE = new Set(
  ['random', 'random_normal', 'gen_random_uuid', 'gen_random_bytes', 'gen_salt', 'uuidv4', 'uuidv7']
    .concat(['uuid_generate_v1', 'uuid_generate_v1mc', 'uuid_generate_v4', 'clock_timestamp'])
    .concat(['timeofday', 'nextval', 'setval', 'currval', 'lastval', 'pg_sleep']),
)

function volatileFunction(expression: string, known: KnownTables): string | undefined {
  const tokens = tokenize(expression) ?? []
  const called = tokens.filter(
    ({ type }, index) => (type === 'word' || type === 'qident') && tokens[index + 1]?.text === '(',
  )
  return called.find(({ text, lower }) => VOLATILE.has(lower) || known.isVolatileFunction(text))
    ?.text
}

export interface ColumnTypeChange {
  readonly column: string
  readonly type: string
  readonly using?: string | undefined
}

/** Whether the change rewrites the table. While `oldType` is not known, assumes that it does. */
export function typeChangeRewrites(
  { column, type, using }: ColumnTypeChange,
  oldType: string | undefined,
): boolean {
  if (oldType === undefined) return true
  if (using !== undefined && !isPlainCast(using, column, type)) return true
  const from = readType(oldType)
  const to = readType(type)
  if (from.name === to.name && String(from.sizes) === String(to.sizes)) return false
  const grows = to.sizes.length === 0 || (from.sizes.length > 0 && to.sizes[0]! >= from.sizes[0]!)
  switch (`${from.name} ${to.name}`) {
    case 'varchar varchar':
    case 'text varchar':
    case 'varbit varbit':
      return !grows
    case 'varchar text':
    case 'cidr inet':
      return false
    case 'numeric numeric': // the digits behind the point must stay as they are
      return !grows || (to.sizes.length > 0 && (to.sizes[1] ?? 0) !== (from.sizes[1] ?? 0))
    case 'timestamp timestamp':
    case 'timestamptz timestamptz':
    case 'time time':
      return (to.sizes[0] ?? 6) < (from.sizes[0] ?? 6)
    default:
      return true
  }
}

/** Whether stored values may become others, as they do when numbers lose their digits behind the point. */
export function mayChangeValues(change: ColumnTypeChange, oldType: string | undefined): boolean {
  if (!typeChangeRewrites(change, oldType)) return false
  const { column, type, using } = change
  if (oldType === undefined || (using !== undefined && !isPlainCast(using, column, type)))
    return true
  const to = readType(type)
  const wider = WIDER[readType(oldType).name] ?? []
  return to.sizes.length > 0 || !wider.includes(to.name)
}

const WIDER: Readonly<Record<string, readonly string[]>> = {
  smallint: ['integer', 'bigint', 'numeric', 'real', 'double precision', 'text'],
  integer: ['bigint', 'numeric', 'double precision', 'text'],
  bigint: ['numeric', 'text'],
  uuid: ['text'],
  boolean: ['text'],
  date: ['timestamp'],
}

function isPlainCast(using: string, column: string, type: string): boolean {
  const [from, to, ...more] = using.split('::')
  const written = from!.trim()
  const name = written.startsWith('"') ? written.slice(1, -1) : written.toLowerCase()
  if (more.length > 0 || name !== column) return false
  // A cast to a smaller size cuts texts off without an error.
  return to === undefined || JSON.stringify(readType(to)) === JSON.stringify(readType(type))
}

const ALIASES: Readonly<Record<string, string>> = {
  'character varying': 'varchar',
  'bit varying': 'varbit',
  'timestamp without time zone': 'timestamp',
  'timestamp with time zone': 'timestamptz',
  'time without time zone': 'time',
  decimal: 'numeric',
  int: 'integer',
  int4: 'integer',
  int8: 'bigint',
  int2: 'smallint',
  bool: 'boolean',
  float8: 'double precision',
  float4: 'real',
}

function readType(written: string): { name: string; sizes: readonly number[] } {
  const open = written.indexOf('(')
  const close = written.indexOf(')', open)
  const hasSizes = open >= 0 && close >= 0
  const sizes = hasSizes
    ? written
        .slice(open + 1, close)
        .split(',')
        .map(Number)
    : []
  const name = (hasSizes ? `${written.slice(0, open)} ${written.slice(close + 1)}` : written)
    .replace(/^\s*pg_catalog\s*\./i, '')
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase()
  return { name: ALIASES[name] ?? name, sizes }
}
