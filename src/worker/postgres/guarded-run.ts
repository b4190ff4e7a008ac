// How does a statement run where nothing may be written? In a transaction that is read-only whatever the
// session is set to, and that is rolled back when the server says that it has written. PostgreSQL lets some
// writes through such a transaction, and no list of words would find them all.

import { postgresText } from '../../shared/engines/text-literals'
import { doubleQuoted } from '../../shared/sql/double-quoted'
import { sqlSkeleton } from '../../shared/sql/sql-skeleton'
import { READ_ONLY_SWITCHED_MESSAGE, READ_ONLY_WROTE_MESSAGE } from '../statement-refusals'
import { insistently } from './atomic-change'
import { withServerNames } from './server-names'
import type { PostgresSession } from './session'
import type { StatementOptions } from './statement'

export interface GuardedRun {
  /** What has to run in the same message as the statement. */
  readonly frame?: Frame
  /** To be called when the statement has succeeded. Fails when it wrote, and then nothing is kept. */
  keep(): Promise<void>
  /** To be called in any case: undoes what was not kept. */
  end(): Promise<void>
}

export type Frame = Pick<StatementOptions, 'before' | 'after'>

export const unguarded: GuardedRun = { keep: async () => {}, end: async () => {} }

export async function guarded<Outcome>(
  guard: GuardedRun,
  run: () => Promise<Outcome>,
): Promise<Outcome> {
  try {
    const outcome = await run()
    await guard.keep()
    return outcome
  } catch (error) {
    throw asWriteRefusal(error)
  } finally {
    await guard.end()
  }
}

/** For a statement of the user on a read-only connection. For the options see `PostgresConnection.guard`. */
export async function guardRun(
  session: PostgresSession,
  sql: string,
  { isUndone = false, takesFrame = false } = {},
): Promise<GuardedRun> {
  switch (session.txnState) {
    case 'error':
      return unguarded // the server refuses everything but the end of the transaction
    case 'active':
      return guardInUsersTransaction(session)
    case 'none': {
      const needsUsers = NEEDS_USERS_TRANSACTION.test(sqlSkeleton(sql))
      // A setting of the session would stay behind in the pool.
      if (session.isPooled && needsUsers) return makeReadOnlyAtOnce(session)
      if (session.isPooled || (!isUndone && !needsUsers)) {
        return takesFrame ? framed(session) : beginGuarded(session)
      }
      await session.run('SET default_transaction_read_only = on') // for a transaction that begins now
      return unguarded
    }
  }
}

/** For a statement that may begin a transaction of the user. */
function makeReadOnlyAtOnce(session: PostgresSession): GuardedRun {
  const keep = async () => {
    if (session.txnState === 'active') await session.run('SET TRANSACTION READ ONLY')
  }
  return { ...unguarded, keep }
}

// These statements need the user's own transaction, and not one around a single statement. A cursor WITH
// HOLD does not.
const NEEDS_USERS_TRANSACTION =
  /^(?:begin|start|commit|end|rollback|abort|savepoint|release|prepare transaction|lock|set (?:local|transaction|constraints)|declare\b(?!.*\bwith hold\b))\b/

/** Opens a transaction for one statement, which costs two round trips. */
async function beginGuarded(session: PostgresSession): Promise<GuardedRun> {
  const limitMs = usersLimit(session)
  const limits = limitMs ? [`SET LOCAL statement_timeout = ${limitMs}`] : []
  let isOpen = true
  const undo = async () => {
    if (!isOpen) return
    isOpen = false
    await insistently(() => session.run('ROLLBACK')).catch(() => {}) // only a dead session refuses
    session.isGuarded = false
  }
  session.isGuarded = true
  try {
    await session.runTogether('BEGIN READ ONLY', ...limits)
  } catch (error) {
    await undo()
    throw error
  }
  return {
    keep: async () => {
      try {
        await session.runTogether(
          ...(session.tellsWrites ? withServerNames(FAIL_IF_WROTE) : []),
          'COMMIT',
        )
        isOpen = false
        session.isGuarded = false
      } catch (error) {
        await undo()
        throw asWriteRefusal(error)
      }
    },
    end: undo,
  }
}

/** The server knows the user's own limit, except behind a pooler. */
function usersLimit({ isPooled, appliedTimeoutMs }: PostgresSession): number | undefined {
  return isPooled ? appliedTimeoutMs : undefined
}

interface FrameOptions {
  readonly timeoutMs?: number | undefined
  readonly lockTimeoutMs?: number | undefined
  readonly role?: string | undefined
  readonly searchPath?: string | undefined
}

/** A read that may not write, with all that guards it in the same message. */
export async function readGuarded<Answer>(
  session: PostgresSession,
  options: FrameOptions,
  read: (frame: Frame) => Promise<Answer>,
): Promise<Answer> {
  const guard = framed(session, options)
  return guarded(guard, () => read(guard.frame))
}

/** The transaction of a single statement, which travels with it. */
function framed(
  session: PostgresSession,
  { timeoutMs = usersLimit(session), lockTimeoutMs, role, searchPath }: FrameOptions = {},
): GuardedRun & { readonly frame: Frame } {
  const settings = Object.entries({ statement_timeout: timeoutMs, lock_timeout: lockTimeoutMs })
    .filter(([, ms]) => ms)
    .map(([setting, ms]) => `pg_catalog.set_config('${setting}', '${Math.floor(ms!)}', true)`)
  if (searchPath !== undefined) {
    settings.push(`pg_catalog.set_config('search_path', ${postgresText(searchPath)}, true)`)
  }
  const takeRole = role === undefined ? [] : [{ sql: `SET LOCAL ROLE ${doubleQuoted(role)}` }]
  const check = { sql: FAIL_IF_WROTE, hasServerNames: true }
  const limit = settings.length > 0 ? [{ sql: `SELECT ${settings.join(', ')}` }] : []
  session.isGuarded = true
  return {
    frame: {
      before: [{ sql: 'BEGIN READ ONLY' }, ...limit, ...takeRole],
      after: [...(session.tellsWrites ? [check] : []), { sql: 'COMMIT' }],
    },
    keep: async () => {},
    end: async () => {
      if (session.isInTransaction) await insistently(() => session.run('ROLLBACK')).catch(() => {})
      session.isGuarded = false
    },
  }
}

function asWriteRefusal(error: unknown): unknown {
  const hasWritten = error instanceof Error && error.message.includes(HAS_WRITTEN_TEXT)
  return hasWritten ? new Error(READ_ONLY_WROTE_MESSAGE, { cause: error }) : error
}

function guardInUsersTransaction(session: PostgresSession): GuardedRun {
  let isChecked = false
  const check = async () => {
    isChecked = true
    if (session.txnState !== 'active') return
    const wrote = session.tellsWrites ? HAS_WRITTEN : 'false'
    const { rows } = await session.ask(
      `SELECT ${wrote}, pg_catalog.current_setting('transaction_read_only')`,
    )
    const [hasWritten, readOnly] = rows[0] ?? []
    if (!hasWritten && readOnly === 'on') return
    await insistently(() => session.run('ROLLBACK')).catch(() => {})
    throw new Error(hasWritten ? READ_ONLY_WROTE_MESSAGE : READ_ONLY_SWITCHED_MESSAGE)
  }
  return {
    keep: check,
    end: async () => {
      if (!isChecked) await check().catch(() => {}) // another failure is reported already
    },
  }
}

const CHANGED_ROWS = ['inserted', 'updated', 'deleted'].map(
  (change) => `pg_catalog.pg_stat_get_xact_tuples_${change}(oid)`,
)

// A transaction gets an id when it first writes, but also for a strong lock and for `txid_current()`. So
// the changed rows are counted as well, those of the catalogue included.
const HAS_WRITTEN = `(pg_catalog.txid_current_if_assigned() IS NOT NULL AND (
  pg_catalog.current_setting('track_counts') = 'off'
  OR EXISTS (SELECT 1 FROM pg_catalog.pg_class WHERE ${CHANGED_ROWS.join(' + ')} > 0)))`

// The cast of this text to a number fails on purpose: the error stops the message before its COMMIT, and
// quotes the text.
const HAS_WRITTEN_TEXT = 'ketrel_has_written'
const FAIL_IF_WROTE = `SELECT (CASE WHEN ${HAS_WRITTEN} THEN '${HAS_WRITTEN_TEXT}' ELSE '0' END)::int`

/** An expression: does the server have what `HAS_WRITTEN` asks? */
export const TELLS_WRITES = `(SELECT count(DISTINCT proname) = 2 FROM pg_catalog.pg_proc
  WHERE proname IN ('txid_current_if_assigned', 'pg_stat_get_xact_tuples_deleted'))`

/** The same for a login that may not read the catalogue of functions. */
export const TELLS_WRITES_BY_NAME = `(to_regprocedure('pg_catalog.txid_current_if_assigned()') IS NOT NULL
  AND to_regprocedure('pg_catalog.pg_stat_get_xact_tuples_deleted(oid)') IS NOT NULL)`
