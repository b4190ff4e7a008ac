// Runs one statement of a Safe Run and tells what it did: the rows as they were before, and as it left them.

import type { Row } from '../../../shared/results/query-result'
import type { SafeRunBodyFields } from '../../../shared/safe-run/safe-run-records'
import type { ParsedDml } from '../../../shared/sql/parse-dml'
import {
  buildBeforeSelect,
  returnsOverwritten,
  withReturning,
} from '../../../shared/sql/safe-run-sql'
import type { PostgresConnection } from '../connection'
import { sparingTransaction } from '../explain'
import type { Frame } from '../guarded-run'
import { readCapped, type CountedResult } from '../reads'
import type { PostgresSession } from '../session'
import { readTarget, type Target } from './read-target'

/**
 * The select list has to give ctid exactly this name, or withoutCtid would leave it among the
 * columns shown.
 */
const CTID_COL = '__ketrel_ctid'
/**
 * In the form of server_version_num, the major version times 10,000: 16.4 is 160004 and falls
 * below it.
 */
const RETURNING_FOR_MERGE = 170_000
const SOME_UNREADABLE = 'Only the columns that this account may read are shown.'
const UNREADABLE = 'This account may not read the table; only the row count is shown.'

export interface StatementRun {
  readonly connection: PostgresConnection
  readonly session: PostgresSession
  readonly explain: boolean // ask for the planner's estimate first
  readonly isCancelled: () => boolean
}

export interface Caps {
  readonly rows: number // on each side
  readonly budget?: { bytes: number } // what a script may still keep
}

/**
 * The order matters: the target, the estimate and the old rows are read before the statement runs,
 * because afterwards this transaction would see its own changes. Those reads go through attempt
 * and may fail; an error of the statement itself reaches the caller.
 */
export async function runStatement(
  run: StatementRun,
  parsed: ParsedDml,
  caps: Caps,
): Promise<SafeRunBodyFields> {
  const startedAt = performance.now()
  const { session } = run
  const notes: string[] = []
  // A failed lookup leaves version 0 and no target, so that a MERGE counts as too old for
  // RETURNING and no old rows are selected beforehand.
  const { serverVersionNum = 0, target } =
    (await attempt(run, (frame) => readTarget(session, parsed.target?.sql, frame))) ?? {}
  const ctid = target?.keyKind === 'ctid'
  const columns = target?.readableColumns
  if (columns && !parsed.hasReturning) notes.push(columns.length > 0 ? SOME_UNREADABLE : UNREADABLE)
  const estimateRows = run.explain ? await estimate(run, parsed.sql) : null

  let before: CountedRows | undefined
  // Without a list of columns all may be read, and undefined passes this test. Only an empty list,
  // where not one column is readable, rules the read out.
  const canRead = columns?.length !== 0
  if (canRead && (parsed.kind === 'update' || parsed.kind === 'delete')) {
    const select = target?.holdsRows ? buildBeforeSelect(parsed, { ctid, columns }) : null
    if (select === null) {
      notes.push(`Rows before the change are not shown: ${whyNotShown(parsed, target)}.`)
    } else {
      before = await attempt(run, (frame) =>
        readRows(run, select, caps, { frame, hasAliases: false }),
      )
      if (!before) {
        notes.push('The rows before the change could not be read; showing the result only.')
      }
    }
  }

  const returning = withReturning(parsed, { ctid, columns, serverVersionNum })
  if (parsed.kind === 'merge' && !parsed.hasReturning && serverVersionNum < RETURNING_FOR_MERGE) {
    notes.push('MERGE ... RETURNING needs PostgreSQL 17; only the row count is shown.')
  }
  if ((parsed.kind === 'update' || parsed.kind === 'delete') && parsed.hasReturning) {
    notes.push('The statement has its own RETURNING; its columns are shown.')
  }
  // Null from withReturning means that the statement runs as it is written.
  let after = await readRows(run, returning ?? parsed.sql, caps, {
    hasAliases: parsed.hasReturning,
  })
  // One result then holds both sides, and its old values replace those read beforehand. The old
  // half must be cut first, since the next line overwrites `after`.
  if (returning !== null && returnsOverwritten(parsed, serverVersionNum)) {
    before = halfOf(after, 'last')
    after = halfOf(after, 'first')
  }
  // The ctid has already been taken out of the columns, so it is counted again here: rows that
  // brought nothing else are still rows. Without any column, the number comes from the server's
  // command count.
  const returnsRows = after.columns.length + (after.ctids ? 1 : 0) > 0

  return {
    kind: parsed.kind === 'other' ? 'cte' : parsed.kind,
    statement: parsed.sql,
    affected: returnsRows ? after.total : (after.commandRowCount ?? 0),
    affectedExact: after.exact,
    estimateRows,
    mode: before ? 'diff' : 'after-only',
    note: notes.join(' ') || null,
    keyKind: before && target && parsed.kind !== 'insert' ? target.keyKind : 'none',
    keyColumns: target?.keyColumns ?? [],
    beforeColumns: before?.columns ?? [],
    before: before?.rows ?? null,
    beforeCtids: before?.ctids ?? null,
    beforeTotal: before?.total ?? 0,
    afterColumns: after.columns,
    after: after.rows,
    afterCtids: after.ctids,
    afterTotal: returnsRows ? after.total : 0,
    durationMs: performance.now() - startedAt,
  }
}

/** A read that nobody asked for: when it fails, the transaction goes on without its outcome. */
async function attempt<Outcome>(
  { session, isCancelled }: StatementRun,
  read: (frame: Frame | undefined) => Promise<Outcome>,
): Promise<Outcome | undefined> {
  try {
    return await sparingTransaction(session, read)
  } catch (error) {
    // A cancel makes the read fail as well. Swallowing that error would let the Safe Run go on to
    // the statement itself.
    if (isCancelled()) throw error
    return undefined
  }
}

/** Never with ANALYZE, which would run the statement. */
async function estimate(run: StatementRun, sql: string): Promise<number | null> {
  const explained = await attempt(run, (frame) =>
    run.session.run(`EXPLAIN (FORMAT JSON) ${sql}`, [], frame),
  )
  // The JSON may arrive as text or already parsed. Either way it is an array whose first item
  // holds the plan.
  const cell = explained?.rows[0]?.[0]
  const plans: unknown = typeof cell === 'string' ? JSON.parse(cell) : cell
  let plan = (plans as { Plan?: Plan }[] | undefined)?.[0]?.Plan
  // The top node stands for the change, and its row estimate can be 0 where nothing is returned.
  // The node below estimates the rows to be changed: ModifyTable with 0 above a Seq Scan with 42
  // gives 42.
  while (plan?.['Node Type'] === 'ModifyTable') plan = plan.Plans?.[0]
  const rows = plan?.['Plan Rows']
  return Number.isFinite(rows) ? (rows as number) : null
}

interface Plan {
  readonly 'Node Type'?: unknown
  readonly 'Plan Rows'?: unknown
  readonly Plans?: Plan[]
}

function whyNotShown({ reason }: ParsedDml, target: Target | undefined): string {
  return reason ?? (target ? 'the target is not a plain table' : 'the target table was not found')
}

interface CountedRows extends CountedResult {
  readonly ctids: string[] | null
}

async function readRows(
  { connection, session }: StatementRun,
  sql: string,
  { rows, budget }: Caps,
  manner: { readonly frame?: Frame | undefined; readonly hasAliases: boolean },
): Promise<CountedRows> {
  // Without a budget maxBytes is undefined, and readCapped falls back to its own default.
  const caps = { maxRows: rows, maxBytes: budget?.bytes }
  const read = await readCapped(connection, session, sql, { ...caps, ...manner })
  // The caller's object is changed in place, so that the old rows leave less room for the new
  // ones: of 1,000 bytes, 700 kept before leave 300. Below zero, readCapped takes it as 0.
  if (budget) budget.bytes -= read.bytes
  return withoutCtid(read)
}

/**
 * Splits rows that hold their new values first and their old ones last. The old half of a new row is empty.
 */
function halfOf(read: CountedRows, half: 'first' | 'last'): CountedRows {
  // The ctid is gone by now, so the number of columns is even: id, name, id, name is cut at 2.
  const middle = read.columns.length / 2
  const cut = <Item>(items: readonly Item[]) =>
    half === 'first' ? items.slice(0, middle) : items.slice(middle)
  // An old half that holds only nulls becomes an empty row instead of being dropped, so that the
  // same index means the same row on both sides.
  const rows = read.rows.map((row: Row) => cut(row))
  return {
    ...read,
    columns: cut(read.columns),
    rows:
      half === 'first' ? rows : rows.map((row) => (row.some((cell) => cell !== null) ? row : [])),
  }
}

/** The rows' places in the table come as their first or their last column. */
function withoutCtid(read: CountedResult): CountedRows {
  const { columns, rows } = read
  // Without columns the second index is -1, which finds nothing.
  const index = [0, columns.length - 1].find((index) => columns[index]?.name === CTID_COL)
  if (index === undefined) return { ...read, ctids: null }
  const without = <Item>(items: readonly Item[]) => items.toSpliced(index, 1)
  return {
    ...read,
    columns: without(columns),
    rows: rows.map((row: Row) => without(row)),
    ctids: rows.map((row) => String(row[index])),
  }
}
