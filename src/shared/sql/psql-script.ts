// May psql run this script? psql obeys commands of its own, begun by a backslash, which run programs and
// write files on the user's machine. A restore is refused at the first line that holds such a command. Newer
// versions of psql can be told to refuse them as well; for older ones this is all that holds them back.

import { settingOfDump } from './settings-of-dumps'
import { hasInOrder } from './sql-skeleton'
import { dollarTagAt, isDigit, isWordStart, quotedEnd, wordEnd } from './sql-reading'

export interface PsqlProblem {
  readonly line: number // from 1
  readonly text: string // cut to 120 characters
  readonly reason: string
  readonly advice?: string // in place of the usual one
}

export function describePsqlProblem({ line, text, reason, advice }: PsqlProblem): string {
  const next = advice ?? 'Review the script, or run it yourself in psql if you trust it.'
  return `Restore refused: line ${line} (${text.trim()}) — ${reason}. ${next}`
}

export interface PsqlScriptOptions {
  /** psql refuses its own commands in this script, so that its texts may hold what looks like one. */
  readonly isRestricted?: boolean
  /** The script runs within a transaction that is not its own. */
  readonly singleTransaction?: boolean
  /** Settings of dumps that the server does not know. */
  readonly unknownSettings?: readonly string[]
  /** Called with the number of each line that `lineForPsql` has to rewrite. */
  readonly onRewrite?: (line: number) => void
}

/** Judges a script that arrives in pieces of any length; null when all of it may run. */
export async function findPsqlProblem(
  pieces: AsyncIterable<string> | Iterable<string>,
  options: PsqlScriptOptions = {},
): Promise<PsqlProblem | null> {
  const { isRestricted = false, singleTransaction = false, unknownSettings = [] } = options
  const reader = new PsqlReader()
  let number = 0
  let rest = ''
  let isWithinDump = false // between the first and the last command of a dump
  const isLeftOut = (line: string) =>
    (singleTransaction && TRANSACTION_LINE.test(line)) ||
    unknownSettings.includes(settingOfDump(line) ?? '')
  const judge = (line: string): PsqlProblem | null => {
    number++
    if (line.endsWith('\r')) line = line.slice(0, -1)
    const text = line.length > 120 ? `${line.slice(0, 120)}…` : line
    const isAllowed = isAllowedCommand(line)
    const isCommand = isAllowed && !reader.isInSpan
    if (reader.isBetweenStatements && isLeftOut(line)) {
      options.onRewrite?.(number)
      return null
    }
    const isRow = reader.isInData
    const inContext = reader.read(line)
    // A restricted psql refuses its commands itself, so strings and comments may hold what looks like one.
    const isHarmless =
      isAllowed || (isRestricted ? inContext === null : isRow && isHarmlessRow(line))
    const reason = alwaysRefused(line) ?? (isHarmless ? null : judgePsqlLine(line)) ?? inContext
    if (reason !== null) return { line: number, text, reason }
    const command = isHarmless ? undefined : commandThatReachesOut(line, isRow)
    if (command !== undefined) {
      return { line: number, text, ...OLDER_PSQL, reason: `this psql might obey ${command}` }
    }
    if (singleTransaction && (reader.endsTransaction || (isCommand && /^\s*\\c/.test(line)))) {
      return { line: number, text, ...OWN_TRANSACTION }
    }
    if (isCommand) {
      const bracket = OWN_RESTRICTION.exec(line)
      if (bracket) isWithinDump = bracket[1] === undefined
      options.onRewrite?.(number)
    }
    return null
  }
  for await (const piece of pieces) {
    // Only a line feed ends a line for psql.
    const lines = piece.split('\n')
    lines[0] = rest + lines[0]!
    rest = lines.pop()!
    for (const line of lines) {
      const problem = judge(line)
      if (problem) return problem
    }
  }
  const problem = rest === '' ? null : judge(rest)
  if (problem) return problem
  // psql would take an incomplete script for a complete one.
  const missing = reader.isInData ? 'the rest of a table' : isWithinDump && 'the end of the dump'
  return missing ? { line: number, text: 'the last one', reason: `${missing} is missing` } : null
}

/**
 * Returns what psql gets in place of a line that `onRewrite` reported. Lines that begin or end a
 * transaction within the single one, that set what the server does not know, or that restrict
 * psql's commands, become comments. `lift` wraps a command of psql's that is allowed, so that psql
 * obeys it while all others are forbidden.
 */
export function lineForPsql(line: string, lift?: (command: string) => string): string {
  const isComment = TRANSACTION_LINE.test(line) || OWN_RESTRICTION.test(line)
  if (isComment || settingOfDump(line) !== undefined) return `--${line.slice(2)}`
  return lift && isAllowedCommand(line) ? lift(line.trimEnd()) : line
}

const OWN_RESTRICTION = /^\s*\\(un)?restrict\s/ // as newer versions of pg_dump write it

const TRANSACTION_LINE =
  /^\s*(?:begin|commit|end|start\s+transaction)(?:\s+(?:work|transaction))?\s*;\s*$/i

const OWN_TRANSACTION = {
  reason: 'the script begins or ends transactions itself, so it cannot be all or nothing',
  advice: 'Turn off “Single transaction” to restore it step by step.',
}

/** Returns why a line is refused even within a string, a comment or a table's rows. */
function alwaysRefused(line: string): string | null {
  // psql drops what follows on the line, and what comes next would be read out of step.
  if (line.includes('\0'))
    return 'it holds a NUL character, as archives, compressed files and UTF-16 do'
  // The one command that psql still obeys when all others are forbidden runs programs for its key.
  const command = line.search(/\\unrestrict\s/)
  return command >= 0 && line.includes('`', command) ? BACKTICKS : null
}

const BACKTICKS = 'a psql command with backticks would run a shell command'

/** Judges a line by itself, whether it holds SQL, a comment or a string. */
export function judgePsqlLine(line: string): string | null {
  if (!line.includes('\\')) return null
  const command = line.trimStart()
  if (command.startsWith('\\') && !ALLOWED_START.test(command) && !DATA_START.test(command)) {
    return notAllowed(command)
  }
  if (/\\(?:!|(?:g|gx|o|w)\s*\|)/i.test(line) || hasInOrder(line, /\\copy\b/i, /\bprogram\b/i)) {
    return 'it would run a shell command through psql'
  }
  const word = line.search(/\\[A-Za-z?]/)
  if (word >= 0 && line.includes('`', word)) {
    return BACKTICKS
  }
  // Another host would be sent the user's password.
  if (/^\\c(?:onnect)?\s+\S/.test(command) && !CONNECT_TO_DATABASE.test(command)) {
    return notAllowed(command)
  }
  return null
}

const OLDER_PSQL = {
  advice: 'Install the latest PostgreSQL client tools, whose psql can be told not to.',
}

/**
 * Finds a command that runs a program, reads or writes a file, or changes what psql obeys later. A script can
 * change where psql sees a string end by ways that its text does not show, so it counts wherever it stands.
 */
function commandThatReachesOut(line: string, isRow: boolean): string | undefined {
  const code = isRow && !MAY_SPLIT_PAIR.test(line) ? line.replaceAll('\\\\', '') : line
  return REACHES_OUT.exec(code)?.[0]
}

const REACHES_OUT = new RegExp(
  [
    String.raw`\\(?:c|connect|cd|copy|g|gx|getenv|i|include|include_relative|ir|lo_\w+|o|out`,
    String.raw`|password|prompt|s|set|setenv|unset|w|write)(?=[ \t-\r]+[^ \t-\r\\])`,
    String.raw`|\\(?:e|edit|ef|ev|gset|q|quit)(?=[ \t-\r\\]|$)`,
  ].join(''),
)

// In some encodings a letter takes up to three of the characters behind it, and may leave half of a pair.
const MAY_SPLIT_PAIR = /[\u0080-\uffff][^]{0,2}\\\\/

/** Whether psql would stop at the first escape of a row that it took for SQL, as these are no commands. */
function isHarmlessRow(line: string): boolean {
  if (!line.includes('\\')) return true
  return !MAY_SPLIT_PAIR.test(line) && !line.replace(/\\(?:[\\Nn]|r(?=\\n))/g, '').includes('\\')
}

const ALLOWED_START = /^\\(?:connect(?:\s|$)|c\s|encoding\s|restrict\s|unrestrict\s|\.\s*$)/
const DATA_START = /^\\(?:N|\\|[bfnrtv0-7]|x[0-9A-Fa-f])/

// pg_dump writes the last form for names that need quotes. Other characters could make psql read the name as
// the address of another server.
const CONNECT_TO_DATABASE =
  /^\\c(?:onnect)?[ \t\v\f\r]+(?:[\w\u0080-\uffff](?:[\w\u0080-\uffff.]|-(?!-))*|"[\w\u0080-\uffff](?:[\w\u0080-\uffff .@+]|-(?!-))*"|-reuse-previous=on "dbname='[\w\u0080-\uffff](?:[\w\u0080-\uffff .@+]|-(?!-))*'")[ \t\v\f\r]*$/

const WHOLE_COMMAND = /^\\(?:(?:(?:un)?restrict|encoding)\s+\w+|connect)\s*$/

/** Whether the line is nothing but a command that a restore needs. */
function isAllowedCommand(line: string): boolean {
  const command = line.trimStart()
  return WHOLE_COMMAND.test(command) || CONNECT_TO_DATABASE.test(command)
}

function notAllowed(command: string): string {
  return `psql meta-command ${/^\S+/.exec(command)![0]} is not allowed in a restore`
}

// Variables of psql whose text comes from the server or from a connection, and may hold a command.
const FOREIGN_VARIABLE = /^:['"]?(?:DBNAME|USER|HOST|PORT|SERVER_VERSION_NAME|LAST_ERROR_MESSAGE)\b/

type OpenSpan =
  | { kind: 'quoted'; quote: string; backslash: boolean }
  | { kind: 'body'; tag: string }
  | { kind: 'comment'; depth: number }

/** Follows a script as psql does, line by line, to know where a backslash begins a command. */
class PsqlReader {
  private open: OpenSpan | undefined
  private copies = 0 // blocks of data that follow this line
  private statement = newStatement()
  private hasEndedTransaction = false

  get isInData(): boolean {
    return this.copies > 0
  }

  get isInSpan(): boolean {
    return this.isInData || this.open !== undefined
  }

  get isBetweenStatements(): boolean {
    const { first, parentheses } = this.statement
    return !this.isInSpan && first === undefined && parentheses === 0
  }

  get endsTransaction(): boolean {
    return this.hasEndedTransaction || TRANSACTION.test(this.statement.beginning)
  }

  read(line: string): string | null {
    if (this.copies > 0) {
      if (line === '\\.') this.copies--
      return null
    }
    let i = this.open ? this.close(line, 0, this.open) : 0
    while (i < line.length) {
      const char = line[i]!
      if (char === '\\') {
        return isAllowedCommand(line) || line.trim() === '\\.' ? null : notAllowed(line.slice(i))
      }
      const span = this.spanAt(line, i)
      if (span) {
        if (span.open.kind !== 'comment') this.statement.last = undefined
        i = this.close(line, i + span.skip, span.open)
      } else if (char === '-' && line[i + 1] === '-') {
        const carriageReturn = line.indexOf('\r', i) // ends a comment, though not a line
        i = carriageReturn < 0 ? line.length : carriageReturn
      } else if (isWordStart(line.charCodeAt(i))) {
        const end = wordEnd(line, i)
        this.word(line, i, end)
        i = end
      } else if (char === ':' && line[i + 1] === ':') i += 2
      else if (char === ':' && FOREIGN_VARIABLE.test(line.slice(i, i + 24))) {
        return 'psql would put a variable into the SQL'
      } else {
        this.punctuation(char)
        i++
      }
    }
    return null
  }

  private spanAt(line: string, i: number): { open: OpenSpan; skip: number } | undefined {
    const quoted = (quote: string, backslash: boolean, skip: number) =>
      ({ open: { kind: 'quoted', quote, backslash }, skip }) as const
    switch (line[i]) {
      case "'":
        return quoted("'", false, 1)
      case '"':
        return quoted('"', false, 1)
      case '/':
        return line[i + 1] === '*' ? { open: { kind: 'comment', depth: 1 }, skip: 2 } : undefined
      case '$': {
        const tag = dollarTagAt(line, i)
        return tag === undefined ? undefined : { open: { kind: 'body', tag }, skip: tag.length }
      }
      default: {
        // Strings with a letter before them decide for themselves whether a backslash escapes.
        if (line[i + 1] !== "'" && line[i + 1] !== '&') return undefined
        if (i > 0 && isDigit(line.charCodeAt(i - 1))) return undefined
        const prefix = /^(?:[ebx]|u&)'/i.exec(line.slice(i, i + 3))?.[0]
        return prefix === undefined ? undefined : quoted("'", /^e/i.test(prefix), prefix.length)
      }
    }
  }

  /** Where the span ends on this line; the line's end when it goes on. */
  private close(line: string, from: number, open: OpenSpan): number {
    let end: number
    switch (open.kind) {
      case 'quoted':
        end = quotedEnd(line, from, open.quote.charCodeAt(0), open.backslash)
        break
      case 'body':
        end = line.indexOf(open.tag, from)
        if (end >= 0) end += open.tag.length
        break
      case 'comment': {
        const marks = /\/\*|\*\//g
        marks.lastIndex = from
        let { depth } = open
        while (depth > 0) {
          const mark = marks.exec(line)
          if (!mark) break
          depth += mark[0] === '/*' ? 1 : -1
        }
        end = depth === 0 ? marks.lastIndex : -1
        open = { kind: 'comment', depth }
      }
    }
    this.open = end < 0 ? open : undefined
    return end < 0 ? line.length : end
  }

  private word(line: string, start: number, end: number): void {
    const { statement } = this
    const word = line.slice(start, Math.min(end, start + 10)).toLowerCase()
    if (statement.first && !/^(?:c|rollback|prepare|set)/.test(statement.first)) return
    if (statement.words < 4) {
      statement.words++
      statement.beginning += `${word} `
    }
    if (statement.parentheses > 0) return
    statement.first ??= word
    if (statement.first === 'copy' && statement.last === 'from' && /^std(in|out)$/.test(word)) {
      statement.copiesIn = true
    }
    statement.last = word
    // The semicolons of a routine's BEGIN … END do not end its statement. Elsewhere it may be a column.
    if (!ROUTINE.test(statement.beginning)) return
    if (word === 'begin' || (word === 'case' && statement.blocks > 0)) statement.blocks++
    else if (word === 'end' && statement.blocks > 0) statement.blocks--
  }

  private punctuation(char: string): void {
    const { statement } = this
    if (char === '(') statement.parentheses++
    else if (char === ')' && statement.parentheses > 0) statement.parentheses--
    else if (char === ';' && statement.parentheses === 0 && statement.blocks === 0) {
      if (statement.copiesIn) this.copies++
      this.hasEndedTransaction = this.endsTransaction
      this.statement = newStatement()
    }
  }
}

// Words are cut to ten letters. Going back to a savepoint ends nothing.
const TRANSACTION =
  /^(?:begin|start|commit|end|abort|prepare transactio|rollback(?! (?:(?:work|transactio) )?to)) /

const ROUTINE = /^create (?:or replace )?(?:function|procedure) /

interface PsqlStatement {
  beginning: string // its first four words
  words: number // how many of them it has
  first: string | undefined
  last: string | undefined
  copiesIn: boolean
  parentheses: number
  blocks: number
}

function newStatement(): PsqlStatement {
  return {
    beginning: '',
    words: 0,
    first: undefined,
    last: undefined,
    copiesIn: false,
    parentheses: 0,
    blocks: 0,
  }
}
