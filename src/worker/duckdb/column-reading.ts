// As what are the texts of a CSV column read? As the narrowest type that keeps every digit of every text that was
// looked at. A reading also knows which texts it fits, so that a later one is never bent: DuckDB itself would
// read 5.75 as 6 and 01234 as 1234 in a column that began with whole numbers.

import { singleQuoted } from '../../shared/engines/text-literals'
import { areGroupedNumbers } from '../../shared/imports/grouped-numbers'

export interface ColumnReading {
  readonly type: string
  /** What the fitting texts look like, in the syntax that JavaScript and DuckDB share. */
  readonly pattern: string
  /** Returns the SQL that reads a fitting text; NULL when it turns out to be none, such as the 31st of June. */
  readonly cast: (text: string) => string
  /** Whether the text keeps its digits, beyond what the pattern says; the same rule in SQL. */
  readonly isExact?: {
    readonly text: (text: string) => boolean
    readonly sql: (text: string) => string | undefined
  }
}

/** The order of day and month can't be told from the texts: a text with this pattern decides. */
export interface UndecidedDates {
  readonly deciding: string
}

export interface ReadingOptions {
  readonly refused?: readonly string[] // types that do not fit, as has been found
  readonly onlyDates?: boolean | undefined // numbers stay texts
  /** 1.234 may mean one thousand, so a column of nothing but such numbers stays text. */
  readonly dotsMayGroup?: boolean | undefined
}

/**
 * Chooses by all texts that are not blank. Undefined for a column that
 * stays text, as it does where readers would disagree.
 */
export function columnReading(
  texts: readonly string[],
  { refused = [], onlyDates = false, dotsMayGroup = false }: ReadingOptions = {},
): ColumnReading | UndecidedDates | undefined {
  const values = texts.map((text) => text.trim()).filter((text) => text !== '')
  if (values.length === 0) return undefined
  if (dotsMayGroup && areGroupedNumbers(values)) return undefined
  const isAllowed = ({ type }: ColumnReading) => !refused.includes(type)
  const reading =
    (onlyDates ? DATES : [...PLAIN, ...DATES, ...readingsFor(values)]).find(
      (reading) => isAllowed(reading) && fitsAll(reading, values),
    ) ?? localDates(values)
  return reading && ('deciding' in reading || isAllowed(reading)) ? reading : undefined
}

function fitsAll({ pattern, isExact }: ColumnReading, values: readonly string[]): boolean {
  const whole = new RegExp(`^(?:${pattern})$`)
  return values.every((value) => whole.test(value) && (isExact?.text(value) ?? true))
}

const castTo = (type: string) => (text: string) => `TRY_CAST(${text} AS ${type})`

const DAY = '[0-9]{4}-[0-9]{2}-[0-9]{2}'
const CLOCK = '[0-9]{2}:[0-9]{2}'
const moment = (digits: string) => `${DAY}[ T]${CLOCK}(?::[0-9]{2}(?:[.][0-9]{${digits}})?)?`
const WHOLE = '(?:0|[1-9][0-9]*)'
const MOST_DIGITS = 38 // of a DECIMAL

/** The significant digits of a number's text. */
function digitsOf(text: string): string {
  const digits = text.replace(/[eE].*|[-.]/g, '')
  let [start, end] = [0, digits.length]
  while (digits[start] === '0') start++
  while (end > start && digits[end - 1] === '0') end--
  return digits.slice(start, end)
}

const sqlDigitsOf = (text: string) => `trim(regexp_replace(${text}, '[eE].*|[-.]', '', 'g'), '0')`

const DOUBLE = `-?(?:${WHOLE}(?:[.][0-9]*)?|[.][0-9]+)(?:[eE][-+]?[0-2]?[0-9]{1,2})?|[nN]a[nN]|-?[iI]nf`

const PLAIN: readonly ColumnReading[] = [
  { type: 'BOOLEAN', pattern: '[tT]rue|TRUE|[fF]alse|FALSE', cast: castTo('BOOLEAN') },
  {
    type: 'BIGINT',
    pattern: `-?${WHOLE}`,
    cast: castTo('BIGINT'),
    isExact: {
      text: (text) => text.length < 19 || BigInt.asIntN(64, BigInt(text)) === BigInt(text),
      sql: () => undefined, // a larger one cannot be cast
    },
  },
  {
    type: 'DOUBLE',
    pattern: DOUBLE,
    cast: castTo('DOUBLE'),
    isExact: {
      text: (text) => text.length <= 15 || String(Number(text)) === text,
      sql: (text) => `(length(${text}) <= 15 OR TRY_CAST(${text} AS DOUBLE)::VARCHAR = ${text})`,
    },
  },
  {
    // The same type for programs that write all 17 digits, or zeros at the end. It takes longer to check.
    type: 'FLOAT8',
    pattern: DOUBLE,
    cast: castTo('DOUBLE'),
    isExact: {
      text: (text) => {
        const digits = digitsOf(text)
        const written = [Number(text).toExponential(16), String(Number(text))].map(digitsOf)
        return digits.length <= 15 || written.includes(digits)
      },
      sql: (text) => {
        const number = `TRY_CAST(${text} AS DOUBLE)`
        const written = [`format('{:.16e}', ${number})`, `${number}::VARCHAR`].map(sqlDigitsOf)
        const digits = sqlDigitsOf(text)
        return `(length(${digits}) <= 15 OR ${digits} IN (${written.join(', ')}))`
      },
    },
  },
]

const DATES: readonly ColumnReading[] = [
  { type: 'DATE', pattern: DAY, cast: castTo('DATE') },
  { type: 'TIMESTAMP', pattern: `${DAY}|${moment('1,6')}`, cast: castTo('TIMESTAMP') },
  { type: 'TIMESTAMP_NS', pattern: `${DAY}|${moment('1,9')}`, cast: castTo('TIMESTAMP_NS') },
  {
    type: 'TIMESTAMPTZ',
    pattern: `${moment('1,6')} ?(?:Z|UTC|[-+][0-9]{2}(?::?[0-9]{2})?)`,
    cast: castTo('TIMESTAMPTZ'),
  },
  {
    type: 'TIME',
    pattern: `[0-9]{1,2}:[0-9]{2}(?::[0-9]{2}(?:[.][0-9]{1,6})?)?`,
    cast: castTo('TIME'),
  },
]

/** What depends on all values: a DECIMAL that holds each, and words that mean yes or no only beside each other. */
function readingsFor(values: readonly string[]): ColumnReading[] {
  const lengthOf = (part: number) =>
    values.reduce(
      (longest, value) => Math.max(longest, value.replace('-', '').split('.')[part]?.length ?? 0),
      0,
    )
  const scale = lengthOf(1)
  const whole = MOST_DIGITS - scale
  const fraction = scale > 0 ? `(?:[.][0-9]{1,${scale}})?` : ''
  const type = `DECIMAL(${MOST_DIGITS}, ${scale})`
  const words = [
    ['yes', 'no'],
    ['t', 'f'],
  ].filter((pair) => pair.every((word) => values.some((value) => value.toLowerCase() === word)))
  return [
    ...(lengthOf(0) <= whole && whole > 0
      ? [{ type, pattern: `-?(?:0|[1-9][0-9]{0,${whole - 1}})${fraction}`, cast: castTo(type) }]
      : []),
    // A column of country codes may begin with nothing but NO.
    ...words.map((pair) => ({
      type: 'BOOLEAN',
      pattern: `(?:${pair.flatMap((word) => [word, word.toUpperCase(), word[0]!.toUpperCase() + word.slice(1)]).join('|')})`,
      cast: castTo('BOOLEAN'),
    })),
  ]
}

type Order = 'DMY' | 'MDY' | 'YMD'

const LOCAL_DATE = /^(\d{1,4})([-/.])(\d{1,2})\2(\d{1,4})(?:(,? |T)(\d{1,2}:.*))?$/
const LOCAL_CLOCK = '[0-9]{1,2}:[0-9]{2}(?::[0-9]{2}(?:[.][0-9]{1,6})?)?(?: ?[AaPp][Mm])?'
// Programs disagree on whether 54 means 1954, so that such dates stay texts.
const SHORT_YEAR = '(?:[012][0-9]|[789][0-9])'

/** Dates as people write them. */
function localDates(values: readonly string[]): ColumnReading | UndecidedDates | undefined {
  const found = values.map((value) => LOCAL_DATE.exec(value))
  const [example] = found
  if (!example || found.some((date) => date?.[2] !== example[2])) return undefined
  const dates = found as RegExpExecArray[]
  const separator = example[2]!
  const orders = ordersOf(dates, separator).filter((order) => {
    const reading = localReading(order, separator, dates)
    return fitsAll(reading, values)
  })
  if (orders.length === 0) return undefined
  if (orders.length === 1) return localReading(orders[0]!, separator, dates)
  const late = '(?:1[3-9]|2[0-9]|3[01])'
  const dash = `[${separator}]`
  const number = '[0-9]{1,2}'
  return { deciding: `(?:${late}${dash}${number}|${number}${dash}${late})${dash}[0-9].*` }
}

function ordersOf(dates: readonly RegExpExecArray[], separator: string): Order[] {
  const [, first, , , last] = dates[0]!
  if (first!.length === 4) return ['YMD']
  if (separator === '.') return ['DMY'] // wherever people write dots
  if (last!.length === 4) return ['DMY', 'MDY']
  // 24-01-13 may begin with its year. Years change less often than days.
  const count = (part: number) => new Set(dates.map((date) => date[part])).size
  const [firsts, lasts] = [count(1), count(4)]
  const mayBeginWithYear = separator === '-' ? firsts <= lasts : firsts < lasts
  return mayBeginWithYear ? [] : ['DMY', 'MDY']
}

function localReading(
  order: Order,
  separator: string,
  dates: readonly RegExpExecArray[],
): ColumnReading {
  const isShort = order !== 'YMD' && dates[0]![4]!.length === 2
  const dash = `[${separator}]`
  // 1.2.10 is rather a version than a day.
  const zero = isShort && separator !== '/' ? '0' : '0?'
  const patterns = {
    D: `(?:${zero}[1-9]|[12][0-9]|3[01])`,
    M: `(?:${zero}[1-9]|1[0-2])`,
    Y: isShort ? SHORT_YEAR : '[0-9]{4}',
  }
  const codes = { D: '%d', M: '%m', Y: isShort ? '%y' : '%Y' }
  const parts = [...order] as ('D' | 'M' | 'Y')[]
  const day = parts.map((part) => patterns[part]).join(dash)
  const dayFormat = parts.map((part) => codes[part]).join(separator)
  const joint = dates.find((date) => date[5])?.[5]
  if (joint === undefined) return strptimeReading('DATE', day, [dayFormat])
  const clocks = [
    '%H:%M:%S',
    '%H:%M',
    '%H:%M:%S.%f',
    ...['%I:%M:%S %p', '%I:%M %p', '%I:%M:%S%p', '%I:%M%p'],
  ]
  return strptimeReading('TIMESTAMP', `${day}(?:${joint}${LOCAL_CLOCK})?`, [
    ...clocks.map((clock) => `${dayFormat}${joint}${clock}`),
    dayFormat,
  ])
}

function strptimeReading(type: string, pattern: string, formats: readonly string[]): ColumnReading {
  const list = formats.map(singleQuoted).join(', ')
  return { type, pattern, cast: (text) => `CAST(try_strptime(${text}, [${list}]) AS ${type})` }
}
