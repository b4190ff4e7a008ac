// How does each engine write a text between quotation marks? An escape that the engine does not
// know, or one that is missing, would change the value or end the literal early.

import { decimalText } from './cell-text'

/** The standard literal: only the quotation mark is doubled, backslashes stand for themselves. */
export function singleQuoted(text: string): string {
  return `'${text.replaceAll("'", "''")}'`
}

export function mysqlText(text: string): string {
  return `'${text.replace(/[\\'\0\n\r\x1a]/g, (character) => MYSQL_ESCAPES[character]!)}'`
}

export function clickhouseText(text: string): string {
  return `'${text.replace(/[\\'\0\n\r\t]/g, (character) => CLICKHOUSE_ESCAPES[character]!)}'`
}

export function sqliteText(text: string): string {
  return singleQuotedAround('char(0)', text)
}

export function duckdbText(text: string): string {
  return singleQuotedAround('chr(0)', text)
}

/** NaN and the infinities have no numeric literal; engines read them from a text. */
export function numberOrText(value: number, quote: (text: string) => string): string {
  return Number.isFinite(value) ? decimalText(value) : quote(decimalText(value))
}

/** SQLite and DuckDB stop reading SQL at a NUL character, so a function has to put it in. */
function singleQuotedAround(nul: string, text: string): string {
  if (!text.includes('\0')) return singleQuoted(text)
  return `(${text.split('\0').map(singleQuoted).join(` || ${nul} || `)})`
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
