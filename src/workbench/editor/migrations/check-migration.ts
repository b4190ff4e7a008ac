// Is this migration safe to run while applications use the database? Finds what locks, rewrites or destroys
// more than one would think, and lists the locks of each statement. Made for PostgreSQL.

import type { LintSeverity } from '../../../shared/settings/settings-shape'
import { codeStart } from '../../../shared/sql/sql-reading'
import { splitSqlStatementRanges } from '../../../shared/sql/split-statements'
import { tokenize } from '../../../shared/sql/tokenize'
import { insertion, type Found, type LintFinding, type LintFix } from './finding'
import { judgeAlterTable, keepsValues } from './judge-alter-table'
import { judgeCreateTable } from './judge-foreign-key'
import { judgeCreateIndex, judgeDropIndex, refusedConcurrently } from './judge-index'
import type { KnownTables } from './known-tables'
import { lintRule, type LintRule } from './lint-rules'
import { holdsUpApplications } from './lock-mode'
import { emptiedByCascade, reachesAllSchemas, relation } from './other-tables'
import { parseDdl, type DdlStatement, type Place, type TypeChange } from './parse-ddl'
import { readBlock } from './read-block'
import { cascadeStarts, type CascadeStart } from './read-cascade'
import type { StatementCode } from './safer-script'
import { ScriptContext } from './script-context'
import { statementLocks, type TableLock } from './statement-locks'
import type { RelationName } from './token-reader'
import { uncheckedReason } from './unchecked-reason'

/**
 * What both ways of checking return. Places in it are offsets into the whole script, also for
 * statements inside a DO block.
 */
export interface MigrationCheck {
  /**
   * In the order of the script. The advice on lock_timeout comes before the other findings of its
   * statement.
   */
  readonly findings: readonly LintFinding[]
  /**
   * Without the locks on tables that the script itself has made.
   */
  readonly locks: readonly MigrationLock[]
  /** Statements that may lock or change more than is listed here. */
  readonly unchecked: readonly UncheckedStatement[]
  /** The statements, from 1, that give columns another type without a change of any stored value. */
  readonly keepingValues: readonly number[]
  /** Foreign keys of schemas that are not loaded yet may add to the locks. */
  readonly reachesAllSchemas: boolean
}

/**
 * Such a statement can still have findings and locks, since the check goes on with whatever could
 * be parsed.
 */
export interface UncheckedStatement {
  readonly statement: number // as people count them, from 1
  readonly reason: string // as the end of a sentence about it
  readonly cascadesFrom: readonly CascadeStart[] // what it drops with CASCADE
}

export interface MigrationLock extends TableLock {
  readonly statement: number // as people count them, from 1
  /**
   * Tells whether a transaction was open when the statement was reached, as it also is inside a DO
   * block.
   */
  readonly untilCommit: boolean
}

export interface CheckOptions {
  readonly known: KnownTables
  /**
   * Hides findings of a lower severity. Locks and unchecked statements are listed regardless.
   */
  readonly minSeverity: LintSeverity
  readonly muted: readonly string[] // ids of rules
  readonly lockTimeoutByDefault?: boolean // the server or the role sets one
}

/**
 * Three origins of offsets meet here: start and end count from the start of the script, codeStart
 * from the start of the text, and places within ddl from codeStart.
 */
interface ParsedStatement extends Place {
  readonly text: string
  readonly codeStart: number // within the text
  readonly ddl: DdlStatement | undefined
  readonly number: number // as people count them; those of a DO block share its number
}

/**
 * Runs all steps in one go and ignores the pauses between them, so a long script holds up the page
 * until it is done.
 */
export function checkMigration(sql: string, options: CheckOptions): MigrationCheck {
  const steps = checkInSteps(sql, options)
  // A for-of loop would throw away the generator's return value, which is the result.
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}

/**
 * About half a frame at 60 Hz.
 */
const SLICE_MS = 8

/**
 * Checks a long script in short slices, so that the page still responds. Returns undefined once the signal
 * aborts.
 */
export async function checkLongMigration(
  sql: string,
  options: CheckOptions,
  signal: AbortSignal,
): Promise<MigrationCheck | undefined> {
  const steps = checkInSteps(sql, options)
  let sliceStart = performance.now()
  // Looked at before each step, and so also right after a pause, when an abort is most likely to
  // have come in.
  while (!signal.aborted) {
    const step = steps.next()
    if (step.done) return step.value
    // The clock is read only between steps, so one long statement can overrun its slice.
    if (performance.now() - sliceStart < SLICE_MS) continue
    // A timer lets the page handle input and paint. A promise that is already resolved would
    // continue before either.
    await new Promise((resolve) => setTimeout(resolve))
    sliceStart = performance.now()
  }
  return undefined
}

/**
 * Goes through the script twice, because ScriptContext wants all parsed statements before the
 * first is judged. The first pass parses and unfolds DO blocks, the second judges in order while
 * the script's state moves along. Each pass yields once per statement, so that the caller can
 * pause or stop there.
 */
function* checkInSteps(sql: string, options: CheckOptions): Generator<undefined, MigrationCheck> {
  const statements: ParsedStatement[] = []
  // Follows only the script's own BEGIN and COMMIT; blockOf needs to know whether a block runs
  // inside them.
  let inTransaction = false
  for (const [index, range] of splitSqlStatementRanges(sql, 'postgres').entries()) {
    const statement = parseStatement(range, index + 1)
    const block = blockOf(statement, inTransaction)
    // The statements of the block take the place of the DO statement, which is not judged itself.
    if (block) statements.push(...block)
    else statements.push(statement)
    if (statement.ddl?.kind === 'transaction') inTransaction = statement.ddl.open
    yield
  }
  const { known, lockTimeoutByDefault = false } = options
  const script = new ScriptContext(
    known,
    statements.map(({ ddl }) => ddl),
    lockTimeoutByDefault,
  )
  const isShown = ruleFilter(options)
  const findings: LintFinding[] = []
  const locks: MigrationLock[] = []
  const unchecked: UncheckedStatement[] = []
  const keepingValues: number[] = []
  // The advice is given once, at the first statement that needs it, because its edit covers the
  // later ones too.
  let toldTimeout = false
  // The index is the place in the unfolded list, not the number that people see. After a leading
  // DO block with two statements, the next statement has index 4 and number 2.
  for (const [index, statement] of statements.entries()) {
    yield
    const { ddl, codeStart, number } = statement
    const text = statement.text.slice(codeStart)
    const reason = uncheckedReason(text, ddl, known)
    if (reason) {
      unchecked.push({ statement: number, reason, cascadesFrom: cascadeStarts(text, ddl, known) })
    }
    // A statement that could not be parsed does not change the script's state either.
    if (!ddl) continue
    // Must be asked before script.pass, while the context still describes the columns as they
    // were.
    if (ddl.kind === 'alterTable' && keepsValues(ddl, script)) keepingValues.push(number)
    let end: number | undefined // read once, and only for a fix
    const code: StatementCode = {
      start: 0,
      get end() {
        return (end ??= codeEnd(statement))
      },
    }
    // Turns a place that counts from the statement's code into one in the script.
    const offset = statement.start + codeStart
    const add = (found: Found, at: number) => {
      const rule = lintRule(found.id)
      if (isShown(rule)) findings.push({ ...placed(found, at, statement), rule, statement: number })
    }
    // Read before judge, which already passes a CREATE TABLE to the context.
    const taken = statementLocks(ddl, script).filter(({ table }) => !script.isNew(table))
    const blocking = taken.find(({ mode }) => holdsUpApplications(mode))
    if (blocking && !script.lockTimeoutIsSet && !toldTimeout) {
      toldTimeout = true
      const fix = setLockTimeout(statements, index, script.inTransaction)
      // The offset is 0 because the edits of setLockTimeout already count from the start of the
      // script.
      add({ id: 'missing-lock-timeout', message: waitsMessage(blocking), fix }, 0)
    }
    for (const found of judge(ddl, code, script)) add(found, offset)
    for (const lock of taken) {
      locks.push({ ...lock, statement: number, untilCommit: script.inTransaction })
    }
    // Comes last, so that a statement is judged by what stood before it. A CREATE TABLE passes
    // here for the second time, after judge.
    script.pass(ddl)
  }
  return {
    findings,
    locks,
    unchecked,
    keepingValues,
    reachesAllSchemas: statements.some(({ ddl }) => reachesAllSchemas(ddl)),
  }
}

/**
 * From mild to severe; ruleFilter compares by position in this list.
 */
const SEVERITIES: readonly LintSeverity[] = ['info', 'warn', 'error']

function ruleFilter({ minSeverity, muted }: CheckOptions): (rule: LintRule) => boolean {
  const least = SEVERITIES.indexOf(minSeverity)
  // With minSeverity 'warn' the least position is 1, so 'info' at 0 is hidden and 'error' at 2 is
  // shown.
  return ({ id, severity }) => SEVERITIES.indexOf(severity) >= least && !muted.includes(id)
}

function parseStatement(
  { text, start, end }: Place & { text: string },
  number: number,
): ParsedStatement {
  const codeAt = codeStart(text, 'postgres')
  // Parsed from where the code begins, so that the places in ddl count from there.
  const ddl = parseDdl(codeAt ? text.slice(codeAt) : text)
  return { text, start, end, codeStart: codeAt, ddl, number }
}

/** The statements of a DO block, which run in one transaction. */
function blockOf(
  { text, start, end, codeStart, number }: ParsedStatement,
  inTransaction: boolean,
): ParsedStatement[] | undefined {
  const inner = readBlock(text.slice(codeStart))
  if (!inner) return undefined
  // The ranges of readBlock count from the code of the block. With start 100 and codeStart 5, a
  // range at 20 begins at 125 in the script.
  const from = start + codeStart
  const statements = inner.map((range) => {
    const moved = { ...range, start: from + range.start, end: from + range.end }
    const statement = parseStatement(moved, number)
    const { ddl } = statement
    // A condition around it may test whether the table exists, so this counts as IF NOT EXISTS.
    return ddl?.kind === 'createTable'
      ? { ...statement, ddl: { ...ddl, ifNotExists: true } }
      : statement
  })
  // The block then belongs to the open transaction. A closing edge would end that one too early
  // for the statements that follow.
  if (inTransaction) return statements
  // An empty statement that stands for a BEGIN or COMMIT nobody wrote. Its text has no length, so
  // it covers nothing in the script.
  const edge = (at: number, open: boolean): ParsedStatement => ({
    text: '',
    start: at,
    end: at,
    codeStart: 0,
    number,
    ddl: { kind: 'transaction', open },
  })
  return [edge(start, true), ...statements, edge(end, false)]
}

/** Where the last word ends: a comment may follow, which must not swallow what a fix adds. */
function codeEnd({ text, codeStart }: ParsedStatement): number {
  // Counts from codeStart, not from the start of the text. "DROP TABLE a -- old" gives 12. Without
  // any token it is the whole length.
  return tokenize(text.slice(codeStart))?.at(-1)?.end ?? text.length - codeStart
}

function placed(found: Found, at: number, statement: ParsedStatement) {
  const { message, place, fix } = found
  // Marked when a finding names no place: the first two words, such as DROP TABLE, rather than the
  // whole statement.
  const firstWords = /^\w+(?:\s+\w+)?/.exec(statement.text.slice(statement.codeStart))?.[0] ?? ''
  // Does not use the offset passed in, which is 0 for the advice on lock_timeout.
  const begins = statement.start + statement.codeStart
  return {
    message,
    start: place ? at + place.start : begins,
    end: place ? at + place.end : begins + firstWords.length,
    fix: fix && {
      label: fix.label,
      edits: fix.edits.map(({ start, end, text }) => ({ start: at + start, end: at + end, text })),
    },
  }
}

/**
 * There is no default case, so with strict null checks the compiler complains about a kind that is
 * added and not handled here.
 */
function judge(ddl: DdlStatement, code: StatementCode, script: ScriptContext): Found[] {
  switch (ddl.kind) {
    case 'createIndex':
      return judgeCreateIndex(ddl, script)
    case 'dropIndex':
      return judgeDropIndex(ddl, script)
    case 'alterTable':
      return judgeAlterTable(ddl, code, script)
    case 'createTable':
      // While it is judged, the table counts as made.
      script.pass(ddl)
      return judgeCreateTable(ddl, code, script)
    case 'drop':
      return judgeDrop(ddl, script)
    case 'truncate': {
      // One older table is enough for the finding, and the message then names the new ones as
      // well.
      const tables = ddl.tables.filter((table) => !script.isNew(table))
      if (tables.length === 0) return []
      const message =
        `After COMMIT only a backup brings back the rows of ${listed(ddl.tables)}${reached(ddl, script)}. ` +
        'Make sure that nothing needs them, or delete the ones you mean with DELETE … WHERE.'
      return [{ id: 'truncate', message }]
    }
    case 'vacuumFull':
    case 'cluster': {
      const command = ddl.kind === 'cluster' ? 'CLUSTER' : 'VACUUM FULL'
      const tables = ddl.tables.length > 0 ? listed(ddl.tables) : 'each table in turn'
      const message =
        `Nobody can read or write ${tables} while it is written anew. ` +
        'A plain VACUUM frees its space for new rows and blocks nobody.'
      // CLUSTER is refused in a transaction only when it names no table, VACUUM FULL in either
      // case.
      const refused = script.inTransaction && (ddl.kind !== 'cluster' || ddl.tables.length === 0)
      return [
        { id: 'vacuum-full-cluster', message },
        ...(refused ? [refusedInTransaction(command)] : []),
      ]
    }
    case 'other':
      if (!script.inTransaction) return []
      // Of the statements without a kind of their own, REINDEX is the one that can carry
      // CONCURRENTLY.
      if (ddl.concurrently) return [refusedConcurrently('REINDEX')]
      return ddl.refusedInTransaction ? [refusedInTransaction(ddl.refusedInTransaction)] : []
    case 'typeChange':
      return judgeTypeChange(ddl, script)
    case 'createView':
    case 'transaction':
    case 'lockTimeout':
      return []
  }
}

function judgeTypeChange({ type, does }: TypeChange, script: ScriptContext): Found[] {
  // The statement names only the type, so the tables that use it are looked up. When none is
  // known, there is nothing to report.
  const tables = script.known.withType(type.name).map(relation)
  if (tables.length === 0) return []
  if (does === 'drop') {
    const message =
      `CASCADE drops the columns of this type in ${listed(tables)}. ` +
      'After COMMIT only a backup brings back their values. Give them another type first.'
    return [{ id: 'drop-column', message }]
  }
  const scan = `Nobody can write to ${listed(tables)} while every row is checked.`
  return does === 'check'
    ? [
        {
          id: 'add-check-not-valid',
          message: `${scan} Add the constraint NOT VALID, and validate it at a quiet time.`,
        },
      ]
    : [{ id: 'set-not-null', message: `${scan} Do it at a quiet time.` }]
}

function judgeDrop(
  { what, names }: Extract<DdlStatement, { kind: 'drop' }>,
  script: ScriptContext,
): Found[] {
  // Dropping a view loses a query and not the rows of a table.
  if (what === 'view' || what === 'materialized view') return []
  // Only tables can count as made by this script. A schema or a database is taken to be old.
  const old = what === 'table' ? names.filter((table) => !script.isNew(table)) : names
  if (old.length === 0) return []
  // Names all of them, since a new temporary table may hide an old one of its name.
  const lost = what === 'table' ? listed(names) : `all tables of ${listed(names)}`
  const advice =
    what === 'table'
      ? 'Rename it first, and drop it once nothing has missed it.'
      : 'Make a backup first.'
  const message = `After COMMIT only a backup brings back ${lost}. ${advice}`
  const refused = what === 'database' && script.inTransaction
  return [
    { id: 'drop-table', message },
    ...(refused ? [refusedInTransaction('DROP DATABASE')] : []),
  ]
}

/** The tables that CASCADE empties too, as the rest of a sentence. */
function reached(
  { tables, cascade }: Extract<DdlStatement, { kind: 'truncate' }>,
  script: ScriptContext,
): string {
  if (!cascade) return ''
  const isPart = (table: RelationName) => script.existing(table)?.partitionOf !== undefined
  // Partitions are not named. If nothing else is left, the next lines decide what to say.
  const others = emptiedByCascade(tables, script).filter((table) => !isPart(table))
  if (others.length > 0) return ` and, through CASCADE, of ${listed(others)}`
  // A table that exists but has no columns here counts as not loaded, and then the sentence speaks
  // of every table that refers to them. A table that is not found counts as 1 and does not cause
  // this.
  const isKnown = tables.every((table) => (script.existing(table)?.columns.size ?? 1) > 0)
  return isKnown ? '' : ' and, through CASCADE, of every table that refers to them'
}

function refusedInTransaction(command: string): Found {
  // Also used for commands without CONCURRENTLY, so muting this rule hides those findings too.
  return {
    id: 'concurrently-in-transaction',
    message: `PostgreSQL refuses ${command} inside a transaction. Run it before BEGIN or after COMMIT.`,
  }
}

const listed = (tables: readonly { text: string }[]) => tables.map(({ text }) => text).join(', ')

function waitsMessage({ table }: TableLock): string {
  return (
    `It waits for the queries that run on ${table.text}, and all new ones wait behind it. ` +
    'With a lock_timeout it gives up instead, and can be tried again.'
  )
}

/**
 * Returns a fix that sets a lock_timeout for this statement and those after it, up to the first one with
 * CONCURRENTLY: an index build that times out leaves an invalid index behind.
 */
function setLockTimeout(
  statements: readonly ParsedStatement[],
  first: number,
  inTransaction: boolean,
): LintFix {
  const { start, codeStart } = statements[first]!
  const at = start + codeStart
  const label = 'Set a lock_timeout of 5 seconds'
  // SET LOCAL ends with the transaction, so nothing has to be reset. This also serves a DO block,
  // whose edges count as a transaction.
  if (inTransaction) return { label, edits: [insertion(at, `SET LOCAL lock_timeout = '5s';\n`)] }
  let last = first
  let isOpen = false
  for (let index = first; index < statements.length; index++) {
    const { ddl } = statements[index]!
    if (ddl && 'concurrently' in ddl && ddl.concurrently) break
    if (ddl?.kind === 'transaction') isOpen = ddl.open
    // Moves on only outside a transaction, so that the RESET never lands inside one. With ALTER,
    // BEGIN, ALTER, COMMIT it comes after the COMMIT, since isOpen is already false there.
    if (ddl && !isOpen) last = index
  }
  // The RESET goes right behind the last word, so its text begins with a semicolon and has none at
  // the end: the one that closed the statement now closes the RESET.
  const end = statements[last]!
  return {
    label,
    edits: [
      insertion(at, `SET lock_timeout = '5s';\n`),
      insertion(end.start + end.codeStart + codeEnd(end), ';\nRESET lock_timeout'),
    ],
  }
}
