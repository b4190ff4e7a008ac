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
    if (code === BACKSLASH && !statement.hasCode) {
      const line = RESTRICT_LINE.exec(sql.slice(i, i + 200))
      if (line) {
        i += line[0].length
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
    // Before another delimiter only the definition of a routine holds semicolons: the server takes
    // `SELECT 1; DROP TABLE t //` for two statements.
    if (code === SEMICOLON) {
      const isOpen = statement.blocks !== '' || statement.depth > 0
      const isWithin = isOpen || (delimiter !== ';' && statement.isRoutine)
      if (statement.parentheses === 0 && !isWithin) {
        emit(i)
        statement.begin(i + 1)
      }
      statement.previous = ';'
      i++
      continue
    }
    if (isSpace(code)) {
      i++
      continue
    }
    const end = spanEnd(sql, i, delimiter === ';' ? reading : delimited)
    if (end !== i) {
      const isCode = !isComment(sql, i) || isExecutedComment(sql, i, reading)
      statement.hasCode ||= isCode
      if (isCode) statement.previous = 'text'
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
    statement.previous = sql[i]!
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

// Stands at the beginning and at the end of a PostgreSQL dump. It forbids psql its own commands, and does nothing to the
// SQL.
const RESTRICT_LINE = /^\\(?:un)?restrict[ \t]+\w+[ \t]*\r?(?:\n|$)/

/** The end of the word, which the delimiter may follow at once: END$$. */
function wordEndBefore(delimiter: string, sql: string, start: number): number {
  const end = wordEnd(sql, start)
  const found = sql.slice(start, end + delimiter.length - 1).indexOf(delimiter)
  return found < 0 ? end : start + found
}

const LETTER_D = 0x64
const BACKSLASH = 0x5c
const SEMICOLON = 0x3b
const OPEN = 0x28
const CLOSE = 0x29
const HEAD_WORDS = 8 // CREATE OR REPLACE DEFINER = root@localhost AGGREGATE FUNCTION

/** What is known of the statement at hand; one record for all, as there may be a million of them. */
class Statement {
  start = 0
  hasCode = false
  parentheses = 0
  blocks = '' // the open blocks of a routine's body: a "b" for each BEGIN, a "c" for each CASE
  closed = '' // the block that the last END closed
  opener = '' // the IF or the loop that a statement of MariaDB begins with, outside a routine
  depth = 0 // how many of these are open
  previous = '' // the last word or sign of a routine, without its case
  head = '' // the first words, while they may yet begin a routine
  headWords = 0
  isRoutine = false
  isInsert = false

  constructor(readonly isMysql: boolean) {}

  begin(start: number): void {
    this.start = start
    this.hasCode = false
    this.parentheses = 0
    this.blocks = ''
    this.closed = ''
    this.opener = ''
    this.depth = 0
    this.previous = ''
    this.head = ''
    this.headWords = 0
    this.isRoutine = false
    this.isInsert = false
  }
}

const routineHead =
  /^ create (?:function|procedure|trigger|temp(?:orary)? trigger|or replace (?:function|procedure))$/
const mysqlRoutineHead =
  /^ create (?:or replace )?(?:definer (?:(?!view )\S+ ){0,2})?(?:aggregate )?(?:function|procedure|trigger|event)$|^ begin not atomic$/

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
  const { isMysql, headWords } = statement
  if (headWords === 0 && !(isMysql ? MYSQL_HEAD_LETTERS : 'cC').includes(sql[start]!)) {
    statement.headWords = HEAD_WORDS
    const word = end - start <= 6 ? sql.slice(start, end).toLowerCase() : ''
    statement.isInsert = word === 'insert'
    if (isMysql && /^(?:if|for|loop|while|repeat)$/.test(word)) {
      statement.isRoutine = true
      statement.opener = word
    }
    return
  }
  const word = sql.slice(start, end).toLowerCase()
  if (isMysql && statement.head === ' set statement') {
    // Settings for the one statement that follows.
    if (word === 'for' && statement.parentheses === 0) statement.head = ''
    return
  }
  const head = `${statement.head} ${word}`
  statement.head = head
  const mayBeRoutine = /^ (?:create\b|begin\b|set(?: statement)?$)/.test(head)
  statement.headWords = mayBeRoutine ? headWords + 1 : HEAD_WORDS
  statement.isRoutine ||= (isMysql ? mysqlRoutineHead : routineHead).test(head)
  if (head === ' begin not atomic') statement.blocks = 'b'
  if (isMysql && head === ' case') statement.isRoutine = true
}

const MYSQL_HEAD_LETTERS = 'cCbBsS' // CREATE, BEGIN NOT ATOMIC, SET STATEMENT

/**
 * Only BEGIN and CASE open a level, so the END of an IF or of a loop must not close one. All these words may also
 * be the names of columns, which stand where a value does.
 */
function countBlocks(statement: Statement, sql: string, start: number, end: number): void {
  const { isMysql, previous, blocks } = statement
  const closed = previous === 'end' ? statement.closed : ''
  const word = sql.slice(start, end).toLowerCase()
  statement.previous = word
  statement.closed = ''
  if (previous === '.' || previous === '@') return // NEW.end and @begin are names
  if (word === statement.opener) countOpener(statement, previous, sql, end)
  if (isMysql && closed) {
    if (word === 'case') return
    // In CASE … END FOR UPDATE no loop ends.
    const endsFor = word === 'for' && !/^\s+(?:update|share)\b/i.test(sql.slice(end, end + 80))
    if (endsFor || /^(?:if|loop|while|repeat)$/.test(word)) statement.blocks += closed
  }
  if (word === 'begin') {
    const isName = (blocks ? BEFORE_VALUE : BEFORE_EVENT_COLUMN).test(previous)
    if (!isName && !BEHIND_VALUE.test(sql.slice(end, end + 80))) statement.blocks += 'b'
  } else if (word === 'case' && (blocks || statement.depth > 0 || previous === '')) {
    statement.blocks += 'c'
  } else if (word === 'end' && blocks) {
    const isName = blocks.endsWith('b')
      ? !/^(?:;|begin|atomic)$/.test(previous)
      : /^(?:then|else)$/.test(previous) || BEFORE_VALUE.test(previous)
    if (isName) return
    statement.blocks = blocks.slice(0, -1)
    statement.closed = blocks.slice(-1)
  }
}

function countOpener(statement: Statement, previous: string, sql: string, end: number): void {
  if (previous === 'end') statement.depth--
  else if (BEFORE_STATEMENT.test(previous) && !isFunctionCall(statement.opener, sql, end)) {
    statement.depth++
  }
}

/** IF and REPEAT are functions too: DO IF(a, 1, 2) opens nothing, but DO IF (a) THEN does. */
function isFunctionCall(word: string, sql: string, end: number): boolean {
  if (!/^(?:if|repeat)$/.test(word) || !/^\s*\(/.test(sql.slice(end, end + 80))) return false
  if (word === 'repeat') return true
  let at = sql.indexOf('(', end) + 1
  const last = Math.min(sql.length, at + LONGEST_CONDITION)
  for (let open = 1; open > 0 && at < last; at++) {
    if (sql[at] === '(') open++
    else if (sql[at] === ')') open--
  }
  // A condition may go on behind its first parentheses, and a call ends with its own.
  return /^\s*(?:[;,)]|$|as\b|end\b|when\b|else\b)/i.test(sql.slice(at, at + 80))
}

const LONGEST_CONDITION = 2_000 // a text full of open parentheses would be read again at each
const BEFORE_STATEMENT = /^(?:|[;:]|then|else|do|loop|repeat|begin|atomic)$/
const BEFORE_EVENT_COLUMN = /^(?:of|,)$/ // AFTER UPDATE OF name, begin ON …
const BEFORE_VALUE =
  /^(?:[^\w;:)\]]|select|distinct|all|where|and|or|not|on|by|set|of|as|from|join|into|update|table|having|when|case|in|like|between|is|return|returning|using|limit|if|elseif|while|until|xor|div|mod|regexp|rlike|glob|match|collate|escape)$/
const BEHIND_VALUE =
  /^\s*(?:[+*%=<>!|&,.)]|-(?!-)|\/(?!\*)|(?:is|in|like|between|and|or|then|from)\b)/i
