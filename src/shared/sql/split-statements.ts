// Where does each statement of a SQL text begin and end?

import {
  isComment,
  isExecutedComment,
  isSpace,
  isWordStart,
  spanEnd,
  sqlReading,
  wordEnd,
} from './sql-reading'

export interface StatementRange {
  readonly text: string // without its semicolon and the blanks around it
  readonly start: number
  readonly end: number // `text` is exactly the input from `start` to `end`
  readonly dataStart?: number // ClickHouse: where the rows of an INSERT … FORMAT begin in `text`
}

/**
 * Never fails: what is not closed runs to the end of the text. Without an engine the text is read as
 * PostgreSQL does, so name MySQL or ClickHouse, whose strings end elsewhere when they hold a backslash.
 */
export function splitSqlStatementRanges(sql: string, engine?: string | null): StatementRange[] {
  // Statements end at a semicolon alone: a lone carriage return stays within its comment, and a
  // dollar-quoted body stays whole on every engine.
  const reading = { ...sqlReading(engine), carriageReturnEndsComment: false, dollarBodies: true }
  const delimited = { ...reading, dollarBodies: false }
  const ranges: StatementRange[] = []
  const statement = new Statement(engine === 'mysql')
  let delimiter = ';'
  let i = 0
  while (i < sql.length) {
    const code = sql.charCodeAt(i)
    if (engine === 'mysql' && !statement.hasCode && (code | 0x20) === LETTER_D) {
      const command = DELIMITER_LINE.exec(sql.slice(i, i + 100))
      if (command) {
        delimiter = command[1]!
        i += command[0].length
        statement.begin(i)
        continue
      }
    }
    if (delimiter !== ';' && sql.startsWith(delimiter, i)) {
      emit(i)
      i += delimiter.length
      statement.begin(i)
      continue
    }
    // Also before another delimiter, for the server takes `SELECT 1; DROP TABLE t //` for two statements.
    if (code === SEMICOLON) {
      if (statement.parentheses === 0 && statement.blocks === 0) {
        emit(i)
        statement.begin(i + 1)
      }
      statement.isAfterEnd = false
      i++
      continue
    }
    if (isSpace(code)) {
      i++
      continue
    }
    const end = spanEnd(sql, i, delimiter === ';' ? reading : delimited)
    if (end !== i) {
      statement.hasCode ||= !isComment(sql, i) || isExecutedComment(sql, i, reading)
      i = end < 0 ? sql.length : end
      continue
    }
    statement.hasCode = true
    if (isWordStart(code)) {
      const end = delimiter === ';' ? wordEnd(sql, i) : wordEndBefore(delimiter, sql, i)
      if (statement.headWords < HEAD_WORDS) readHead(statement, sql, i, end)
      const data = engine === 'clickhouse' ? insertData(statement, sql, i, end) : undefined
      if (data !== undefined) {
        emit(sql.length, data)
        return ranges
      }
      if (statement.isRoutine && statement.parentheses === 0) countBlocks(statement, sql, i, end)
      i = end
      continue
    }
    statement.isAfterEnd = false
    if (code === OPEN) statement.parentheses++
    else if (code === CLOSE && statement.parentheses > 0) statement.parentheses--
    i++
  }
  emit(sql.length)
  return ranges

  function emit(until: number, data?: number): void {
    if (!statement.hasCode) return
    let { start } = statement
    let end = until
    while (isSpace(sql.charCodeAt(start))) start++
    if (data !== undefined) {
      // Blanks at the end belong to the last row.
      ranges.push({ text: sql.slice(start), start, end, dataStart: data - start })
      return
    }
    while (isSpace(sql.charCodeAt(end - 1))) end--
    ranges.push({ text: sql.slice(start, end), start, end })
  }
}

export function splitSqlStatements(sql: string, engine?: string | null): string[] {
  return splitSqlStatementRanges(sql, engine).map(({ text }) => text)
}

export function isSingleSqlStatement(sql: string, engine?: string | null): boolean {
  return splitSqlStatementRanges(sql, engine).length === 1
}

// The mysql client's own command, which dumps have around triggers and routines. It ends with its line.
const DELIMITER_LINE = /^delimiter[ \t]+([^\s\\]+)[^\n]*/i

/** The end of the word, which the delimiter may follow at once: END$$. */
function wordEndBefore(delimiter: string, sql: string, start: number): number {
  const end = wordEnd(sql, start)
  const found = sql.slice(start, end + delimiter.length - 1).indexOf(delimiter)
  return found < 0 ? end : start + found
}

const LETTER_D = 0x64
const SEMICOLON = 0x3b
const OPEN = 0x28
const CLOSE = 0x29
const HEAD_WORDS = 8 // CREATE OR REPLACE DEFINER = root@localhost AGGREGATE FUNCTION

/** What is known of the statement at hand; one record for all, as there may be a million of them. */
class Statement {
  start = 0
  hasCode = false
  parentheses = 0
  blocks = 0 // open BEGIN and CASE within a routine body
  isAfterEnd = false // the last word was an END that was counted
  head = '' // the first words, while they may yet begin a routine
  headWords = 0
  isRoutine = false
  isInsert = false

  constructor(readonly isMysql: boolean) {}

  begin(start: number): void {
    this.start = start
    this.hasCode = false
    this.parentheses = 0
    this.blocks = 0
    this.head = ''
    this.headWords = 0
    this.isRoutine = false
    this.isInsert = false
  }
}

const routineHead =
  /^ create (?:function|procedure|trigger|temp(?:orary)? trigger|or replace (?:function|procedure))$/
const mysqlRoutineHead =
  /^ create (?:or replace )?(?:definer (?:(?!view )\S+ ){0,2})?(?:aggregate )?(?:function|procedure|trigger|event)$/

/**
 * Where the rows begin that ClickHouse reads behind INSERT … FORMAT CSV, whatever they hold; undefined unless the
 * word at `start` is that FORMAT. Rows in the format Values are written as SQL and end at a semicolon.
 */
function insertData(
  statement: Statement,
  sql: string,
  start: number,
  end: number,
): number | undefined {
  if (!statement.isInsert || statement.parentheses > 0 || end - start !== 6) return undefined
  if (!/^format$/i.test(sql.slice(start, end))) return undefined
  const name = FORMAT_NAME.exec(sql.slice(end, end + 100))?.[0]
  if (name === undefined || NO_ROWS_FOLLOW.test(name)) return undefined
  const data = end + name.length
  return /^\s*(?:;|$)/.test(sql.slice(data, data + 100)) ? undefined : data
}

const FORMAT_NAME = /^\s+\w+/
const NO_ROWS_FOLLOW = /\s(?:values|select|with|from|settings|where|limit|order|group)$/i

function readHead(statement: Statement, sql: string, start: number, end: number): void {
  if (statement.headWords === 0 && (end - start !== 6 || !'cC'.includes(sql[start]!))) {
    statement.headWords = HEAD_WORDS
    statement.isInsert = end - start === 6 && /^insert$/i.test(sql.slice(start, end))
    return
  }
  statement.head += ' ' + sql.slice(start, end).toLowerCase()
  statement.headWords = statement.head.startsWith(' create') ? statement.headWords + 1 : HEAD_WORDS
  statement.isRoutine ||= (statement.isMysql ? mysqlRoutineHead : routineHead).test(statement.head)
}

// Only BEGIN and CASE open a level, so the END of an IF or of a loop must not close one.
function countBlocks(statement: Statement, sql: string, start: number, end: number): void {
  const { isAfterEnd, isMysql } = statement
  statement.isAfterEnd = false
  if (end - start > 6) return
  const word = sql.slice(start, end).toLowerCase()
  if (isMysql && /[.@]/.test(sql[start - 1]!)) return // NEW.end and @begin are names
  if (isMysql && isAfterEnd) {
    if (word === 'case') return
    // In CASE … END FOR UPDATE no loop ends.
    const endsFor = word === 'for' && !/^\s+(?:update|share)\b/i.test(sql.slice(end, end + 80))
    if (endsFor || /^(?:if|loop|while|repeat)$/.test(word)) statement.blocks++
  }
  if (word === 'begin') statement.blocks++
  else if (word === 'case' && statement.blocks > 0) statement.blocks++
  else if (word === 'end' && statement.blocks > 0) {
    statement.blocks--
    statement.isAfterEnd = true
  }
}
