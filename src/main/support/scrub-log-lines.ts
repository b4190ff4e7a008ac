// A log that may leave the machine: without statements and the values of rows, which errors like to quote.

import { redactRowValues } from '../../shared/redaction/redact-row-values'

const MAX_LINE = 600
const SQL_TAIL_LINES = 60
export const SQL_LINE_PLACEHOLDER = '[line left out: it looks like SQL]'

const DUMPED_FIELD = /^(\s*)(where|internalQuery|query|text|values|parameters|params)\s*:/i
const NEW_RECORD = /^\s*(?:\[|\d{4}-\d\d-\d\d|at |\}|$)/
const CLAUSE =
  /^\s*(?:(?:from|where|join|left join|inner join|group by|order by|having|limit|offset|set|values|using|on|returning|union|merge into)\b|with\s+\w+\s+as\b)/i

// Finds the part of a statement that a server quotes because it could not read it: PostgreSQL and DuckDB, MySQL,
// and ClickHouse each in their own way.
const QUOTED_STATEMENT =
  /^(LINE \d+: ).*|( near ')[^]{0,400}?(?=' at line \d)|(\(line \d+, col \d+\): )(?:[^]{0,1000}?(?=\. Expected )|.*)/gm

const STATEMENT = new RegExp(
  [
    String.raw`select\b[^]{0,400}?\bfrom\b`,
    String.raw`insert\s+into\b`,
    String.raw`update\s+[\w."${'`'}]+\s+set\b`,
    String.raw`delete\s+from\b`,
    String.raw`create\s+(?:or\s+replace\s+)?(?:table|view|index|function|role|user)\b`,
    String.raw`alter\s+(?:table|role|user)\b`,
    String.raw`drop\s+(?:table|view|index|database|schema)\b`,
    String.raw`truncate\s+table\b`,
    String.raw`copy\s+\S+\s+(?:from|to)\b`,
    String.raw`values\s*\(`,
  ]
    .map((part) => `\\b${part}`)
    .join('|'),
  'i',
)

export function looksLikeSql(text: string): boolean {
  return STATEMENT.test(text)
}

/** Removes statements and row values from a log. A statement over several lines is left out with all of them. */
export function scrubLogLines(text: string): string {
  let tail = 0
  return redactRowValues(text)
    .replace(QUOTED_STATEMENT, '$1$2$3***')
    .split('\n')
    .map((whole) => {
      const line = whole.length > MAX_LINE ? `${whole.slice(0, MAX_LINE)}… [cut]` : whole
      const field = DUMPED_FIELD.exec(line)
      if (field) {
        tail = 0
        return `${field[1]}${field[2]}: [left out]`
      }
      if (looksLikeSql(line) || CLAUSE.test(line)) {
        tail = SQL_TAIL_LINES
        return SQL_LINE_PLACEHOLDER
      }
      if (tail > 0 && !NEW_RECORD.test(line)) {
        tail--
        return SQL_LINE_PLACEHOLDER
      }
      tail = 0
      return line
    })
    .join('\n')
}
