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
}

/**
 * Never fails: what is not closed runs to the end of the text. Without an engine the text is read as
 * PostgreSQL does, so name MySQL or ClickHouse, whose strings end elsewhere when they hold a backslash.
 */
export function splitSqlStatementRanges(sql: string, engine?: string | null): StatementRange[] {
  // Statements end at a semicolon alone: a lone carriage return stays within its comment, and a
  // dollar-quoted body stays whole on every engine.
  const reading = { ...sqlReading(engine), carriageReturnEndsComment: false, dollarBodies: true }
  const ranges: StatementRange[] = []
  const statement = new Statement(engine === 'mysql')
  let i = 0
  while (i < sql.length) {
    const code = sql.charCodeAt(i)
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
    const end = spanEnd(sql, i, reading)
    if (end !== i) {
      statement.hasCode ||= !isComment(sql, i) || isExecutedComment(sql, i, reading)
      i = end < 0 ? sql.length : end
      continue
    }
    statement.hasCode = true
    if (isWordStart(code)) {
      const end = wordEnd(sql, i)
      if (statement.headWords < HEAD_WORDS) readHead(statement, sql, i, end)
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

  function emit(until: number): void {
    if (!statement.hasCode) return
    let { start } = statement
    let end = until
    while (isSpace(sql.charCodeAt(start))) start++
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

  constructor(readonly isMysql: boolean) {}

  begin(start: number): void {
    this.start = start
    this.hasCode = false
    this.parentheses = 0
    this.blocks = 0
    this.head = ''
    this.headWords = 0
    this.isRoutine = false
  }
}

const routineHead =
  /^ create (?:function|procedure|trigger|temp(?:orary)? trigger|or replace (?:function|procedure))$/
const mysqlRoutineHead =
  /^ create (?:or replace )?(?:definer (?:(?!view )\S+ ){0,2})?(?:aggregate )?(?:function|procedure|trigger|event)$/

function readHead(statement: Statement, sql: string, start: number, end: number): void {
  if (statement.headWords === 0 && (end - start !== 6 || !'cC'.includes(sql[start]!))) {
    statement.headWords = HEAD_WORDS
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
