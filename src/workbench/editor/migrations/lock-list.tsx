/*
 * Turns the locks of a checked script into a list with one row for each pair of table and mode.
 * The locks are grouped and sorted first, then cut to a limit, and only the tables that remain are
 * asked about in the session. Each row joins what follows from the script, namely who waits and
 * for how long, with the size and the present users of the table once these are known.
 */
import { Lock } from 'lucide-react'
import { formatElapsed } from '../../store/session/query-lifecycle'
import { schemasInPath } from '../../store/tables/schema-of-sql'
import { useSession } from '../../store/use-session'
import { cn } from '../../ui/cn'
import type { MigrationLock } from './check-migration'
import { KnownTables } from './known-tables'
import { blockedBy, LOCK_MODES } from './lock-mode'
import type { LongWork } from './statement-locks'
import { quotedTableName, waitsFor, type TableContext } from './table-context'
import { useTableContext } from './use-table-context'

/**
 * Applied after the sort, so it is the weakest locks that drop out. It also bounds how many tables
 * useTableContext is given.
 */
const MOST_TABLES = 50

/** Which tables the statements lock, the strongest lock first. */
export function LockList({ locks }: { locks: readonly MigrationLock[] }) {
  const rows = groupLocks(locks).slice(0, MOST_TABLES)
  const schema = useSession((session) => session.schema)
  const known = KnownTables.of(schema, useSession(schemasInPath))
  // The session that is asked has a search path of its own.
  const fullName = ({ table }: MigrationLock) =>
    quotedTableName({ ...table, schema: table.schema ?? known.find(table)?.schema })
  // A table locked in two modes has two rows, so the Set asks for it once. The rows look their
  // context up with the same fullName, and a name built in another way would miss its entry.
  const context = useTableContext([...new Set(rows.map(({ lock }) => fullName(lock)))])
  return (
    <ul aria-label="Locks" className="flex flex-col gap-1">
      {rows.map(({ lock, statements }) => (
        <LockRow
          key={`${lock.table.text} ${lock.mode}`}
          lock={lock}
          statements={statements}
          context={context.get(fullName(lock))}
        />
      ))}
    </ul>
  )
}

function LockRow({ lock, statements, context }: LockGroup & { context: TableContext | undefined }) {
  // Stays undefined while the table has no context. The row then shows only what the lock mode
  // itself tells.
  const others = context && waitsFor(lock.mode, context)
  return (
    <li className="flex items-start gap-2 text-12/4.5">
      <Lock className={cn('mt-0.5 size-3.5', tone[blockedBy(lock.mode)])} />
      <div className="min-w-0 flex-1 wrap-anywhere select-text">
        <div className="flex flex-wrap items-baseline justify-between gap-x-2">
          <span className="font-mono">{lock.table.text}</span>
          <span className="text-11 text-fg-2" title={statementWords(statements)}>
            {lock.mode}
          </span>
        </div>
        <p className="text-fg-2">
          {whoWaits(lock)}.{context && ` The table has ${context.size}.`}
        </p>
        {others && others.sessions > 0 && (
          <p className="text-warning-text">{waitingWords(others)}</p>
        )}
      </div>
    </li>
  )
}

const tone = {
  'reads and writes': 'text-danger-text',
  writes: 'text-warning-text',
  'schema changes': 'text-fg-3',
  nothing: 'text-fg-3',
}

const long: Readonly<Record<LongWork, string>> = {
  rewrite: 'while the table is written anew',
  index: 'while an index is built',
  scan: 'while every row is checked',
}

/**
 * Builds a sentence without its full stop, which LockRow adds. A rewrite under ACCESS EXCLUSIVE
 * that is held to the end gives "Reads and writes wait while the table is written anew, and until
 * COMMIT"; without work and untilCommit it is "Reads and writes wait for a moment".
 */
function whoWaits({ mode, work, untilCommit }: MigrationLock): string {
  const blocked = blockedBy(mode)
  if (blocked === 'nothing') return 'Only changes to the same rows wait'
  const who = waiting[blocked]
  if (work) return `${who} wait ${long[work]}${untilCommit ? ', and until COMMIT' : ''}`
  return `${who} wait ${untilCommit ? 'until COMMIT' : 'for a moment'}`
}

/**
 * Has no entry for 'nothing', because whoWaits returns before the lookup in that case.
 */
const waiting = {
  'reads and writes': 'Reads and writes',
  writes: 'Writes',
  'schema changes': 'Other schema changes',
}

function waitingWords({ sessions, oldestSeconds }: ReturnType<typeof waitsFor>): string {
  const who = sessions === 1 ? '1 session uses it now' : `${sessions} sessions use it now`
  // Compared with null rather than tested for truth, so an age of 0 seconds is still shown.
  const since =
    oldestSeconds === null ? '' : `, the oldest since ${formatElapsed(oldestSeconds * 1_000)}`
  return `${who}${since}. The statement waits for ${sessions === 1 ? 'it' : 'them'}.`
}

function statementWords(statements: readonly number[]): string {
  const [first, ...more] = statements
  if (more.length === 0) return `Statement ${first}`
  // The tooltip names at most ten statements: twelve of them give the first ten numbers followed
  // by "and more".
  const shown = statements.slice(0, 10).join(', ')
  return `Statements ${shown}${statements.length > 10 ? ' and more' : ''}`
}

interface LockGroup {
  readonly lock: MigrationLock
  readonly statements: readonly number[]
}

/** One for each table and mode, with the longest work of its statements. */
function groupLocks(locks: readonly MigrationLock[]): LockGroup[] {
  const groups = new Map<string, { lock: MigrationLock; statements: number[] }>()
  for (const lock of locks) {
    const key = `${lock.table.text} ${lock.mode}`
    const group = groups.get(key)
    if (!group) groups.set(key, { lock, statements: [lock.statement] })
    else {
      // Compares with the last number only, so a statement that locks a table twice is listed once
      // as long as its locks follow each other in the input.
      if (group.statements.at(-1) !== lock.statement) group.statements.push(lock.statement)
      // The heavier lock replaces the whole entry, so work and untilCommit come from the same
      // statement. On a tie the earlier lock stays.
      if (weight(lock) > weight(group.lock)) group.lock = lock
    }
  }
  // The mode decides and the weight only breaks ties, since a weight is at most 7 and modes lie 10
  // apart. EXCLUSIVE with a rewrite until COMMIT gets 60 + 7 = 67, still below a bare ACCESS
  // EXCLUSIVE with 70.
  const strength = ({ lock }: LockGroup) => LOCK_MODES.indexOf(lock.mode) * 10 + weight(lock)
  return [...groups.values()].sort((one, other) => strength(other) - strength(one))
}

/**
 * Work counts double so that holding the lock until COMMIT never outranks longer work: a scan
 * until COMMIT weighs 3, an index build without it 4. No work is found at index 0.
 */
function weight({ work, untilCommit }: MigrationLock): number {
  return [undefined, 'scan', 'index', 'rewrite'].indexOf(work) * 2 + (untilCommit ? 1 : 0)
}
