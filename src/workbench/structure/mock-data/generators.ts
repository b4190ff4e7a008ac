// Made-up values that look like the real ones of a column, and which kind of them suits it.

import type { SqlDialect } from '../../../shared/engines/sql-dialect'
import type { SchemaColumn } from '../../../shared/schema/schema-info'

export const GENERATORS = [
  ...(['auto', 'name-first', 'name-last', 'name-full', 'email', 'url', 'lorem', 'word'] as const),
  ...(['country', 'letters', 'int', 'numeric', 'bool', 'timestamp', 'date', 'uuid'] as const),
  ...(['json', 'fixed', 'null'] as const),
] as const
export type Generator = (typeof GENERATORS)[number]

/** One that makes a value of its own. */
export type RandomGenerator = Exclude<Generator, 'auto' | 'fixed' | 'null'>

export type MockValue = string | number | boolean | null

const FIRST_NAMES = words(`
  Ada Amir Ben Carla Chen David Elena Fatima Grace Hugo Ines Jonas Kofi Lena Maria Nadia Omar Priya Sofia
  Tom`)
const LAST_NAMES = words(`
  Adeyemi Baker Cohen Dubois Eriksen Fischer Garcia Haddad Ito Jensen Kowalski Lopez Meyer Nguyen Okafor
  Patel Rossi Silva Smith-Lee Tanaka`)
const WORDS = words(`
  lorem ipsum dolor sit amet consectetur adipiscing elit sed tempor incididunt ut labore magna aliqua`)
const COUNTRY_CODES = words('US GB DE FR IN JP BR CA AU NL SE ES IT MX SG')
const LETTERS = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ']

const YEAR_MS = 365 * 86_400_000
const SITE = 'example.com' // reserved, so that no mail and no visit reaches anybody

type TypedColumn = Pick<SchemaColumn, 'name' | 'dataType'>

/** What "auto" stands for. The first rule that applies decides. */
export function defaultGenerator({ name, dataType }: TypedColumn): RandomGenerator {
  const type = dataType.toLowerCase()
  const named = generatorForName(name.toLowerCase())
  const length = charLength(type)
  if (length !== undefined) {
    if (length === 2) return 'country'
    if (length < 5) return 'letters'
    return named ?? (length < 30 ? 'word' : 'lorem')
  }
  const byType = TYPE_RULES.find(([pattern]) => pattern.test(type))
  if (byType) return byType[1]
  if (named && named !== 'country') return named
  return /_(at|time)$/.test(name.toLowerCase()) ? 'timestamp' : 'lorem'
}

const TYPE_RULES: readonly (readonly [RegExp, RandomGenerator])[] = [
  [/uuid/, 'uuid'],
  [/json/, 'json'],
  [/timestamp/, 'timestamp'],
  [/date/, 'date'],
  [/^(boolean|bool|tinyint\(1\))$/, 'bool'], // MySQL's boolean is a number of one digit
  [/int/, 'int'],
  [/numeric|decimal|float|double|real/, 'numeric'],
]

function generatorForName(name: string): RandomGenerator | undefined {
  return NAME_RULES.find(([pattern]) => pattern.test(name))?.[1]
}

const NAME_RULES: readonly (readonly [RegExp, RandomGenerator])[] = [
  [/^email$|_email$/, 'email'],
  [/^url$|_url$/, 'url'],
  [/^(first_name|firstname|given_name)$/, 'name-first'],
  [/^(last_name|lastname|family_name|surname)$/, 'name-last'],
  [/^(name|full_name|fullname)$/, 'name-full'],
  [/^(country|country_code)$|_country$/, 'country'],
]

/** How many characters a column takes; undefined when its type sets no limit. */
export function charLength(type: string): number | undefined {
  const [, digits] = CHAR_TYPE.exec(type) ?? []
  return Number(digits) || undefined
}

const CHAR_TYPE =
  /^\s*(?:character varying|varchar|character|char|bpchar|nchar|nvarchar)\s*\(\s*(\d+)\s*\)(?!.*\[\]\s*$)/i

export interface MockColumn extends TypedColumn {
  readonly generator: Generator
  readonly fixedValue: string
}

/** `row` counts from 0 through all rows of a run. */
export function mockValue(
  column: MockColumn,
  row: number,
  engine: SqlDialect['engine'],
): MockValue {
  const { generator, fixedValue, dataType } = column
  if (generator === 'null') return null
  if (generator === 'fixed') return fixedValue
  const length = charLength(dataType)
  const chosen = generator === 'auto' ? defaultGenerator(column) : generator
  const value = randomValue(chosen, row, length)
  if (engine === 'mysql') {
    // MySQL refuses times in the hour that summer time skips. That hour is before dawn, so early times move
    // to noon.
    if (chosen === 'timestamp')
      return String(value)
        .replace(/T(0[0-4])?/, (_, early) => (early ? ' 12' : ' '))
        .replace('Z', '')
    if (chosen === 'int' && /^tinyint/i.test(dataType)) return Number(value) % 128
  }
  return typeof value === 'string' && length !== undefined ? fitted(value, length) : value
}

function randomValue(generator: RandomGenerator, row: number, length?: number): MockValue {
  switch (generator) {
    case 'name-first':
      return pick(FIRST_NAMES)
    case 'name-last':
      return pick(LAST_NAMES)
    case 'name-full':
      return `${pick(FIRST_NAMES)} ${pick(LAST_NAMES)}`
    case 'email':
      return `${pick(FIRST_NAMES).toLowerCase()}.${row}@${SITE}`
    case 'url':
      return `https://${SITE}/${integer(1_000, 9_999)}`
    case 'lorem':
      return Array.from({ length: integer(3, 8) }, () => pick(WORDS)).join(' ')
    case 'word': {
      const short = WORDS.filter((word) => word.length <= (length ?? Infinity))
      return short.length > 0 ? pick(short) : letters(length!)
    }
    case 'country':
      return length === 1 ? letters(1) : pick(COUNTRY_CODES)
    case 'letters':
      return letters(Math.min(length ?? 8, 8))
    case 'int':
      return integer(0, 10_000)
    case 'numeric':
      return Math.round(Math.random() * 10_000) / 100
    case 'bool':
      return Math.random() < 0.5
    case 'timestamp':
      return recentInstant()
    case 'date':
      return recentInstant().slice(0, 10)
    case 'uuid':
      return crypto.randomUUID()
    case 'json':
      return JSON.stringify({ idx: row, sample: pick(WORDS) })
  }
}

/** In UTC, from the last year. */
function recentInstant(): string {
  return new Date(Date.now() - integer(0, YEAR_MS)).toISOString()
}

function fitted(text: string, length: number): string {
  const short = text.slice(0, length)
  return text.length > length ? short.trimEnd() || short : text
}

function pick(list: readonly string[]): string {
  return list[integer(0, list.length - 1)]!
}

function integer(least: number, most: number): number {
  return least + Math.floor(Math.random() * (most - least + 1))
}

function letters(count: number): string {
  return Array.from({ length: count }, () => pick(LETTERS)).join('')
}

function words(list: string): readonly string[] {
  return list.trim().split(/\s+/)
}
