// How does each engine write a text between quotation marks? An escape that the engine does not
// know, or one that is missing, would change the value or end the literal early.
//
// No literal holds a carriage return itself: an editor, ours included, makes all line ends of a file the
// same, and so would change the value.

import { decimalText } from './cell-text'

/** The standard literal: only the quotation mark is doubled, backslashes stand for themselves. */
export function singleQuoted(text: string): string {
  return `'${text.replaceAll("'", "''")}'`
}

export function postgresText(text: string): string {
  if (!text.includes('\r')) return singleQuoted(text)
  return `E${singleQuoted(text.replaceAll('\\', '\\\\').replaceAll('\r', '\\r'))}`
}

export function mysqlText(text: string): string {
  return `'${text.replace(/[\\'\0\n\r\x1a]/g, (character) => MYSQL_ESCAPES[character]!)}'`
}

export function clickhouseText(text: string): string {
  return `'${text.replace(/[\\'\0\n\r\t]/g, (character) => CLICKHOUSE_ESCAPES[character]!)}'`
}

export function sqliteText(text: string): string {
  return singleQuotedAround('char', text)
}

export function duckdbText(text: string): string {
  return singleQuotedAround('chr', text)
}

/** NaN and the infinities have no numeric literal; engines read them from a text. */
export function numberOrText(value: number, quote: (text: string) => string): string {
  return Number.isFinite(value) ? decimalText(value) : quote(decimalText(value))
}

/**
 * SQLite and DuckDB have no escapes, and stop reading SQL at a NUL character. So functions put the character
 * in, at marks that the text does not hold. Joining the pieces with || would nest too deeply for SQLite.
 */
function singleQuotedAround(charFunction: 'char' | 'chr', text: string): string {
  const characters = (['\r', '\0'] as const).filter((character) => text.includes(character))
  if (characters.length === 0) return singleQuoted(text)
  const marks = characters.map((character) => {
    const name = character === '\r' ? '\\r' : '\\z'
    let mark = name
    for (let number = 1; text.includes(mark); number++) mark = name + number
    return { character, mark }
  })
  const marked = marks.reduce((all, { character, mark }) => all.replaceAll(character, mark), text)
  const sql = marks.reduce(
    (inner, { character, mark }) =>
      `replace(${inner}, '${mark}', ${charFunction}(${character.charCodeAt(0)}))`,
    singleQuoted(marked),
  )
  return `(${sql})`
}

const MYSQL_ESCAPES: Record<string, string> = {
  '\\': '\\\\',
  "'": "''",
  '\0': '\\0',
  '\n': '\\n',
  '\r': '\\r',
  '\x1a': '\\Z',
}

const CLICKHOUSE_ESCAPES: Record<string, string> = {
  '\\': '\\\\',
  "'": "\\'",
  '\0': '\\0',
  '\n': '\\n',
  '\r': '\\r',
  '\t': '\\t',
}
