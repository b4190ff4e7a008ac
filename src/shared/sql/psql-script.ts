// May psql run this script? psql obeys commands of its own, begun by a backslash, which run programs and
// write files on the user's machine. A restore is refused at the first line that holds such a command.

import { hasInOrder } from './sql-skeleton'
import { dollarTagAt, isDigit, isWordStart, quotedEnd, wordEnd } from './sql-reading'

export interface PsqlProblem {
  readonly line: number // from 1
  readonly text: string // cut to 120 characters
  readonly reason: string
}

export function describePsqlProblem({ line, text, reason }: PsqlProblem): string {
  return (
    `Restore refused: line ${line} (${text.trim()}) — ${reason}. ` +
    'Review the script, or run it yourself in psql if you trust it.'
  )
}

/**
 * Judges a script that arrives in pieces of any length; null when all of it may run. `onRestriction` hears
 * the numbers of the lines by which newer versions of pg_dump forbid psql its own commands.
 */
export async function findPsqlProblem(
  pieces: AsyncIterable<string> | Iterable<string>,
  onRestriction?: (line: number) => void,
): Promise<PsqlProblem | null> {
  const readers = new PsqlReaders()
  let number = 0
  let rest = ''
  let isRestricted = false // between the first and the last command of a dump
  const judge = (line: string): PsqlProblem | null => {
    number++
    if (line.endsWith('\r')) line = line.slice(0, -1)
    const bracket = readers.isInSpan ? null : /^\\(un)?restrict\s/.exec(line)
    if (bracket) isRestricted = bracket[1] === undefined
    // Ordinary texts in tables would be refused by the rules for a single line.
    const isText = readers.isSurelyInData && isHarmlessRow(line)
    const reason = (isText ? null : judgePsqlLine(line)) ?? readers.read(line)
    if (reason === null) {
      if (bracket) onRestriction?.(number)
      return null
    }
    return { line: number, text: line.length > 120 ? `${line.slice(0, 120)}…` : line, reason }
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
  const missing = readers.isInData ? 'the rest of a table' : isRestricted && 'the end of the dump'
  return missing ? { line: number, text: 'the last one', reason: `${missing} is missing` } : null
}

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
    return 'a psql command with backticks would run a shell command'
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
  /^\\c(?:onnect)?\s+(?!.*--)(?:[\w\u0080-\uffff][\w\u0080-\uffff.-]*|"[\w\u0080-\uffff][\w\u0080-\uffff .@+-]*"|-reuse-previous=on "dbname='[\w\u0080-\uffff][\w\u0080-\uffff .@+-]*'")\s*$/

const WHOLE_COMMAND = /^\\(?:(?:(?:un)?restrict|encoding)\s+\w+|connect|\.)\s*$/

function notAllowed(command: string): string {
  return `psql meta-command ${/^\S+/.exec(command)![0]} is not allowed in a restore`
}

// Those that run, read, write or connect to something.
const REACHES_OUT =
  /^\\(?:!|(?:g(?:x|exec|set|desc)?|o|out|w|write|i|ir|include|include_relative|copy|e|edit|ef|ev|s|set|setenv|c|connect|cd|lo_\w+|watch)(?=[\s\\]|$))/i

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

  get isInData(): boolean {
    return this.usual.isInData
  }

  /** Whether the next line is a row of a table, however the script is read. */
  get isSurelyInData(): boolean {
    const { usual, escaping = usual, wide } = this
    return usual.isInData && escaping.isInData && wide.every((reader) => reader.isInData)
  }

  /** Whether the next line begins inside a string, a comment or data. */
  get isInSpan(): boolean {
    return this.usual.isInSpan
  }

  read(line: string): string | null {
    const wideLine = line.includes('\\') ? line.replace(/[\u0080-\uffff]\\/g, 'xx') : line
    if (line.includes('\\') && !this.usual.isInData) {
      this.escaping ??= this.usual.fork(true)
      if (wideLine !== line && this.wide.length === 0) {
        this.wide = [this.usual.fork(false), this.escaping.fork(true)]
      }
    }
    let reason = this.usual.read(line) ?? this.escaping?.read(line) ?? null
    for (const reader of this.wide) reason ??= reader.read(wideLine)
    return reason
  }
}

/** Follows a script as psql does, line by line, to know where a backslash begins a command. */
class PsqlReader {
  private open: OpenSpan | undefined
  private copies = 0 // blocks of data that follow this line
  private statement = newStatement()

  /** An unlikely reading refuses only what reaches out, since it may take text for commands. */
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

  /** An unlikely reader that has come as far. */
  fork(backslashes: boolean): PsqlReader {
    const fork = new PsqlReader(backslashes, true)
    fork.open = this.open
    fork.copies = this.copies
    fork.statement = { ...this.statement }
    return fork
  }

  read(line: string): string | null {
    if (this.copies > 0) {
      if (line === '\\.') this.copies--
      return null
    }
    // psql drops what follows on the line, and what comes next would be read out of step.
    if (line.includes('\0')) return 'it holds a NUL character'
    let i = this.open ? this.close(line, 0, this.open) : 0
    while (i < line.length) {
      const char = line[i]!
      if (char === '\\') {
        const command = line.slice(i)
        if (WHOLE_COMMAND.test(command) || CONNECT_TO_DATABASE.test(command)) {
          if (line.slice(0, i).trim() === '') return null
        }
        if (!this.isUnlikely || REACHES_OUT.test(command)) return notAllowed(command)
        i += 2
        continue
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
        if (this.statement.isUnclear && !this.isUnlikely) return UNCLEAR_END
        i = end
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
    if (/^(?:create|function|procedure|begin|case|end)$/.test(word)) {
      statement.isUnclear ||= this.mayCountOtherwise(word, line[start - 1])
    }
    if (statement.first && !/^c/.test(statement.first)) return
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
      this.statement = newStatement()
    }
  }
}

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
