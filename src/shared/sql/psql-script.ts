// May psql run this script? psql obeys commands of its own, begun by a backslash, which run programs and
// write files on the user's machine. A restore is refused at the first line that holds such a command. Newer
// versions of psql can be told to refuse them as well; for older ones this is all that holds them back.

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
  /** psql refuses its own commands in this script, so it matters less whether we read it as psql does. */
  readonly isRestricted?: boolean
  /** The script runs within a transaction that is not its own. */
  readonly singleTransaction?: boolean
  /** Hears the numbers of the lines that psql must get as `lineForPsql` writes them. */
  readonly onRewrite?: (line: number) => void
}

/** Judges a script that arrives in pieces of any length; null when all of it may run. */
export async function findPsqlProblem(
  pieces: AsyncIterable<string> | Iterable<string>,
  { isRestricted = false, singleTransaction = false, onRewrite }: PsqlScriptOptions = {},
): Promise<PsqlProblem | null> {
  const readers = new PsqlReaders(isRestricted)
  let number = 0
  let rest = ''
  let isWithinDump = false // between the first and the last command of a dump
  const judge = (line: string): PsqlProblem | null => {
    number++
    if (line.endsWith('\r')) line = line.slice(0, -1)
    const text = line.length > 120 ? `${line.slice(0, 120)}…` : line
    const isCommand = !readers.isInSpan && isAllowedCommand(line)
    if (singleTransaction && readers.isBetweenStatements && TRANSACTION_LINE.test(line)) {
      onRewrite?.(number)
      return null
    }
    // Ordinary texts in tables would be refused by the rules for a single line.
    const isText = readers.isSurelyInData && isHarmlessRow(line)
    const reason =
      alwaysRefused(line) ?? (isText ? null : judgePsqlLine(line)) ?? readers.read(line)
    if (reason !== null) return { line: number, text, reason }
    if (singleTransaction && (readers.endsTransaction || (isCommand && /^\s*\\c/.test(line)))) {
      return { line: number, text, ...OWN_TRANSACTION }
    }
    if (isCommand) {
      const bracket = OWN_RESTRICTION.exec(line)
      if (bracket) isWithinDump = bracket[1] === undefined
      if (bracket || isRestricted) onRewrite?.(number)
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
  // psql would take what is there for all of it.
  const missing = readers.isInData ? 'the rest of a table' : isWithinDump && 'the end of the dump'
  return missing ? { line: number, text: 'the last one', reason: `${missing} is missing` } : null
}

/**
 * What psql gets for a line that `onRewrite` named. What the script itself forbids psql, and the
 * transactions within the one that it runs in, become comments. `lift` gives psql back its own
 * commands for the one that stands there.
 */
export function lineForPsql(line: string, lift?: (command: string) => string): string {
  if (TRANSACTION_LINE.test(line) || OWN_RESTRICTION.test(line)) return `--${line.slice(2)}`
  return lift && isAllowedCommand(line) ? lift(line.trimEnd()) : line
}

const OWN_RESTRICTION = /^\s*\\(un)?restrict\s/ // as newer versions of pg_dump write it

const TRANSACTION_LINE =
  /^\s*(?:begin|commit|end|start\s+transaction)(?:\s+(?:work|transaction))?\s*;\s*$/i

const OWN_TRANSACTION = {
  reason: 'the script begins or ends transactions itself, so it cannot be all or nothing',
  advice: 'Turn off “Single transaction” to restore it step by step.',
}

/** Whatever the line is part of. */
function alwaysRefused(line: string): string | null {
  // psql drops what follows on the line, and what comes next would be read out of step.
  if (line.includes('\0')) return 'it holds a NUL character'
  // The one command that psql still obeys when all others are forbidden runs programs for its key.
  const command = line.indexOf('\\unrestrict')
  return command >= 0 && line.includes('`', command) ? BACKTICKS : null
}

const BACKTICKS = 'a psql command with backticks would run a shell command'

/** What can be said of a line by itself, whether it holds SQL, a comment or a string. */
export function judgePsqlLine(line: string): string | null {
  if (!line.includes('\\')) return null
  const command = line.trimStart()
  if (command.startsWith('\\') && !ALLOWED_START.test(command) && !DATA_START.test(command)) {
    return notAllowed(command)
  }
  if (/\\(?:!|(?:g|gx|o|w)\s*\|)/i.test(line) || hasInOrder(line, /\\copy\b/i, /\bprogram\b/i)) {
    return 'it would run a shell command through psql'
  }
  const word = line.search(/\\[A-Za-z]/)
  if (word >= 0 && line.includes('`', word)) {
    return BACKTICKS
  }
  // Another host would be sent the user's password.
  if (/^\\c(?:onnect)?\s+\S/.test(command) && !CONNECT_TO_DATABASE.test(command)) {
    return notAllowed(command)
  }
  return null
}

/**
 * Whether a row of a table does no harm even if psql takes it for SQL: at these escapes it then stops, as they are
 * no commands. A letter before them could swallow a backslash.
 */
function isHarmlessRow(line: string): boolean {
  if (!line.includes('\\')) return true
  if (/[\u0080-\uffff][^]{0,2}\\/.test(line)) return false
  return !line.replace(/\\(?:[\\Nn]|r(?=\\n))/g, '').includes('\\')
}

const ALLOWED_START = /^\\(?:connect(?:\s|$)|c\s|encoding\s|restrict\s|unrestrict\s|\.\s*$)/
const DATA_START = /^\\(?:N|\\|[bfnrtv0-7]|x[0-9A-Fa-f])/

// pg_dump writes the last form for names that need quotes. psql puts the name into the SQL where a
// script says :DBNAME, so it must hold nothing that begins a string or a comment.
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

// Whose text comes from the server or from a connection, and may hold a command.
const FOREIGN_VARIABLE = /^:['"]?(?:DBNAME|USER|HOST|PORT|SERVER_VERSION_NAME|LAST_ERROR_MESSAGE)\b/

// At any other word behind a backslash, psql stops.
const KNOWN_COMMAND = new RegExp(
  String.raw`^\\(?:!|(?:${[
    String.raw`[aCcefghHiopqrstTwx?]|d(?:[\w+][^\s\\]*)?|lo_\w+|l(?:ist)?[x+]*|s[fv]\+?|z[Sx+]*`,
    'g(?:x|desc|etenv|etresults|exec|set)|bind|bind_named|parse|close|close_prepared',
    'startpipeline|endpipeline|syncpipeline|sendpipeline|flush|flushrequest|connect|conninfo|cd',
    'copy|copyright|crosstabview|edit|echo|ef|ev|if|elif|else|endif|encoding|errverbose|help|html',
    'include|include_relative|ir|out|print|password|prompt|pset|quit|qecho|reset|set|setenv',
    'timing|unset|warn|watch|write',
  ].join('|')})(?=[\s\\]|$))`,
)

type OpenSpan =
  | { kind: 'quoted'; quote: string; backslash: boolean }
  | { kind: 'body'; tag: string }
  | { kind: 'comment'; depth: number }

/**
 * A script can change how psql reads it, by ways that its text does not show: a backslash may escape
 * in every string, or be the second byte of a letter. From the first backslash on, where it begins to
 * matter, the script is read in each way at once.
 */
class PsqlReaders {
  private readonly usual = new PsqlReader(false)
  private escaping: PsqlReader | undefined
  private wide: PsqlReader[] = []

  constructor(private readonly isRestricted: boolean) {}

  get isInData(): boolean {
    return this.usual.isInData
  }

  /** Whether the next line is a row of a table, however the script is read. */
  get isSurelyInData(): boolean {
    const { usual, escaping = usual, wide } = this
    return (
      usual.isInData &&
      [escaping, ...wide].every(({ isInData, hasStopped }) => {
        return isInData || hasStopped
      })
    )
  }

  /** Whether the next line begins inside a string, a comment or data. */
  get isInSpan(): boolean {
    return this.usual.isInSpan
  }

  get isBetweenStatements(): boolean {
    return !this.usual.isInSpan && this.usual.isBetweenStatements
  }

  /** Whether the script has begun or ended a transaction up to here. */
  get endsTransaction(): boolean {
    return this.usual.endsTransaction
  }

  read(line: string): string | null {
    if (this.isRestricted) return this.usual.read(line)
    const isSql = !this.isSurelyInData
    if (
      isSql &&
      changesReading(line, this.usual.firstWord ?? /\w+/.exec(line)?.[0].toLowerCase())
    ) {
      return MISREADS
    }
    const wideLine = line.includes('\\') ? line.replace(/[\u0080-\uffff]\\/g, 'xx') : line
    if (line.includes('\\') && !this.usual.isInData) {
      // The script may change only now how it is read.
      if (!this.escaping || this.escaping.hasStopped) this.escaping = this.usual.fork(true)
      if (wideLine !== line && this.wide.every(({ hasStopped }) => hasStopped)) {
        this.wide = [this.usual.fork(false), this.escaping.fork(true)]
      }
    }
    let reason = this.usual.read(line) ?? this.escaping?.read(line) ?? null
    if (this.usual.setsNames) reason ??= MISREADS
    for (const reader of this.wide) reason ??= reader.read(wideLine)
    return reason
  }
}

const MISREADS = 'this version of psql may no longer see where strings end'

/** Whether the line may change what psql takes for a string. `word` begins its statement. */
function changesReading(line: string, word: string | undefined): boolean {
  if (/\b(?:client_encoding|standard_conforming_strings)\b|^\s*\\encoding\b/i.test(line)) {
    return !SETS_USUAL_READING.test(line)
  }
  if (word === 'create') return false
  // The name of the setting may be put together where no one reads it.
  return /\bset_config\b(?!\('[\w.]+',)/i.test(line) || (word === 'do' && HIDES_SQL.test(line))
}

const HIDES_SQL = /\bexecute\b|\b(?:e|u&)'/i

// In the other encodings, a quote or a backslash may be the second byte of a letter.
const SETS_USUAL_READING = new RegExp(
  [
    String.raw`^\s*(?:SET standard_conforming_strings (?:=|TO) '?on'?`,
    String.raw`(?:SET client_encoding (?:=|TO)|\\encoding) '?(?:UTF-?8|SQL_ASCII|LATIN\d+|ISO_8859_\d`,
    String.raw`WIN(?:1\d\d\d|8\d\d)|EUC_\w+|KOI8\w*|MULE_INTERNAL)'?);?\s*$`,
  ].join('|'),
  'i',
)

/** Follows a script as psql does, line by line, to know where a backslash begins a command. */
class PsqlReader {
  private open: OpenSpan | undefined
  private copies = 0 // blocks of data that follow this line
  private statement = newStatement()
  hasStopped = false // psql does so at a command that it does not know
  private hasEndedTransaction = false
  private hasSetNames = false
  private isMisread = false // by some version of psql

  /** An unlikely reading may take text for commands, so it refuses only those that there are. */
  constructor(
    private readonly backslashes: boolean, // escape in every string
    private readonly isUnlikely = false,
  ) {}

  get isInData(): boolean {
    return this.copies > 0
  }

  get isInSpan(): boolean {
    return this.isInData || this.open !== undefined
  }

  get isBetweenStatements(): boolean {
    return this.statement.first === undefined && this.statement.parentheses === 0
  }

  get endsTransaction(): boolean {
    return this.hasEndedTransaction || TRANSACTION.test(this.statement.beginning)
  }

  /** Of the statement that the next line goes on with. */
  get firstWord(): string | undefined {
    return this.statement.first
  }

  /** Whether the last statement sets the encoding by its other name, or by one that is written in escapes. */
  get setsNames(): boolean {
    return this.hasSetNames || SETS_NAMES.test(this.statement.beginning)
  }

  /** An unlikely reader that has come as far. */
  fork(backslashes: boolean): PsqlReader {
    const fork = new PsqlReader(backslashes, true)
    fork.open = this.open
    fork.copies = this.copies
    fork.statement = { ...this.statement }
    return fork
  }

  read(line: string): string | null {
    if (this.hasStopped) return null
    if (this.copies > 0) {
      if (line === '\\.') this.copies--
      return null
    }
    let i = this.open ? this.close(line, 0, this.open) : 0
    while (i < line.length) {
      const char = line[i]!
      if (char === '\\') {
        const command = line.slice(i)
        if (isAllowedCommand(line) || line.trim() === '\\.') return null
        if (!this.isUnlikely || KNOWN_COMMAND.test(command)) return notAllowed(command)
        if (!/^\\[;:]/.test(command)) {
          this.hasStopped = true
          return null
        }
        i += 2
        continue
      }
      if (this.isMisread && !this.isUnlikely) return MISREADS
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
        if (this.statement.isUnclear && !this.isUnlikely) return UNCLEAR_END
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
        return quoted("'", this.backslashes, 1)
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
        if (i > 0 && isDigit(line.charCodeAt(i - 1))) {
          this.isMisread ||= /^e'/i.test(line.slice(i, i + 2)) // older ones end the number before it
          return undefined
        }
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
        // Behind a carriage return the string may go on, and a backslash escape there too.
        this.isMisread ||= open.backslash && end >= 0 && GOES_ON.test(line.slice(end))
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
    if (/^(?:create|function|procedure|begin|case|end)$/.test(word)) {
      statement.isUnclear ||= this.mayCountOtherwise(word, line[start - 1])
    }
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

  /** Whether psql may count another BEGIN or END than we do, since it does not take the same for words. */
  private mayCountOtherwise(word: string, before: string | undefined): boolean {
    const { statement } = this
    if (statement.blocks > 0) return before !== undefined && /[\d:]/.test(before)
    if (word === 'create') statement.creates = 'something'
    else if (/^[fp]/.test(word) && statement.creates) statement.creates = 'routine'
    const begins = word === 'begin' && statement.creates === 'routine' && !statement.parentheses
    return begins && !(statement.first === 'create' && ROUTINE.test(statement.beginning))
  }

  private punctuation(char: string): void {
    const { statement } = this
    if (char === '(') statement.parentheses++
    else if (char === ')' && statement.parentheses > 0) statement.parentheses--
    else if (char === ';' && statement.parentheses === 0 && statement.blocks === 0) {
      if (statement.copiesIn) this.copies++
      this.hasEndedTransaction = this.endsTransaction
      this.hasSetNames = this.setsNames
      this.statement = newStatement()
    }
  }
}

const GOES_ON = /^[ \t\v\f]*(?:\r|--[^\r]*\r)/

// Words are cut to ten letters. Going back to a savepoint ends nothing.
const TRANSACTION =
  /^(?:begin|start|commit|end|abort|prepare transactio|rollback(?! (?:(?:work|transactio) )?to)) /

const SETS_NAMES = /^set (?:(?:session|local) )?(?:names|u) /

const UNCLEAR_END = 'psql may not see where this statement ends'
const ROUTINE = /^create (?:or replace )?(?:function|procedure) /

interface PsqlStatement {
  beginning: string // its first four words
  words: number // in it
  creates: 'something' | 'routine' | undefined // as far as its words tell, wherever they stand
  isUnclear: boolean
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
    creates: undefined,
    isUnclear: false,
    first: undefined,
    last: undefined,
    copiesIn: false,
    parentheses: 0,
    blocks: 0,
  }
}
