// Reads the rows of a statement in batches: up to the result caps, counting beyond them, or all of them
// for an export.

import type { ColumnMeta, Row } from '../../shared/results/query-result'
import {
  appendBoundedRows,
  emptyBoundState,
  FIRST_CURSOR_CHUNK,
  MAX_RESULT_BYTES,
  MAX_RESULT_BYTES_CEILING,
  nextCursorChunk,
} from '../../shared/results/result-bounds'
import type { CsvExportOptions } from '../../shared/exports/export-job'
import type { ExportBatch, WrittenRows } from '../driver'
import { keepRows, type BoundedResult, type ReadOptions } from '../keep-rows'
import { settledWithin } from '../settled-within'
import { assertNotCancelled } from '../statement-refusals'
import type { PostgresConnection } from './connection'
import { CsvLines } from './csv-lines'
import { callsWriter } from './may-write-by-function'
import { mostRows } from './most-rows'
import type { PostgresSession } from './session'
import { whole, type Batch, type Field, type Statement, type StatementOptions } from './statement'
import { toColumn } from './type-names'

const NAMES_WAIT_MS = 2_000
const COUNT_CEILING = 1_000_000
// With one row more, a query with LIMIT 100 ends in the first batch.
const FIRST_BATCH_ROWS = FIRST_CURSOR_CHUNK + 1
// Each batch is a round trip, and on a distant server that costs more than the rows.
const MAX_BATCH_ROWS = 2_000
// Lines of CSV take less memory than parsed rows, so that a batch may hold more of them.
const BATCH_OF_LINES_BYTES = 2 * 1_024 * 1_024
const MAX_LINES = 20_000
// More than any cap lets through. A hundred rows with a video each would not fit into the memory.
const CAPPED_BATCH_BYTES = 2 * MAX_RESULT_BYTES_CEILING

export async function readBounded(
  connection: PostgresConnection,
  session: PostgresSession,
  sql: string,
  params?: readonly unknown[],
  {
    frame,
    isSmall = false,
    hasServerNames,
    hasAliases = !isSmall,
    ...options
  }: ReadOptions & ReadManner = {},
): Promise<BoundedResult> {
  const { kept, keep, rowCap } = keepRows(options)
  let last: Batch | undefined
  const fitsFirstBatch = mostRows(sql) <= Math.min(rowCap, FIRST_BATCH_ROWS)
  const wanted = {
    wantedRows: rowCap + 1, // one more than the cap tells whether there are more
    batchBytes: CAPPED_BATCH_BYTES,
    frame,
    endsAtOnce: isSmall || fitsFirstBatch,
    hasServerNames,
    finishesWrites: !isSmall && !session.isGuarded && !connection.config?.readOnly,
  }
  for await (const batch of batches(connection, session, sql, params, wanted)) {
    last = batch
    kept.truncated = batch.droppedRows > 0
    if (keep(batch.rows) || kept.truncated) break
    if (!batch.completed) options.onRows?.(kept.rows)
  }
  const columns = await describeColumns(connection, session, last?.fields ?? [], {
    hasAliases,
  })
  const completed = last?.completed
  return {
    columns,
    rows: kept.rows,
    // The server counts only the last batch, so its count stands only for a statement without rows. A row
    // without columns is a row too.
    rowCount:
      columns.length === 0 && kept.rows.length === 0
        ? (completed?.rowCount ?? 0)
        : kept.rows.length,
    command: completed?.command,
    truncated: kept.truncated,
  }
}

interface ReadManner {
  /** What runs before and after it in the same message. */
  readonly frame?: Pick<StatementOptions, 'before' | 'after'>
  /** Whether all rows are read at once, for a small result of our own. That saves a round trip. */
  readonly isSmall?: boolean
  /** Whether its columns may have other names than those of the tables. */
  readonly hasAliases?: boolean
  /** Whether it is a question of ours: see `InnerStatement`. */
  readonly hasServerNames?: boolean | undefined
}

export interface CountedResult {
  readonly columns: ColumnMeta[]
  readonly rows: Row[] // the first ones
  readonly total: number
  readonly exact: boolean // false: there are more than were counted
  readonly commandRowCount: number | undefined
  readonly bytes: number // estimated, of the rows kept
}

/** Keeps the first rows and counts all of them, in a single message: the statement holds locks meanwhile. */
export async function readCapped(
  connection: PostgresConnection,
  session: PostgresSession,
  sql: string,
  { maxRows, maxBytes = MAX_RESULT_BYTES, frame, hasAliases }: CappedOptions,
): Promise<CountedResult> {
  assertNotCancelled(session)
  const statement = session.open(sql, [], frame)
  const { rows, droppedRows, completed, fields } = await statement.read(
    COUNT_CEILING,
    2 * MAX_RESULT_BYTES,
    { endsThen: true, keptRows: maxRows },
  )
  const kept = emptyBoundState()
  appendBoundedRows(kept, rows, maxRows, Math.max(0, maxBytes))
  return {
    columns: await describeColumns(connection, session, fields, { hasAliases }),
    rows: kept.rows,
    total: rows.length + droppedRows,
    exact: completed !== undefined,
    commandRowCount: completed?.rowCount,
    bytes: kept.bytes,
  }
}

interface CappedOptions extends Pick<ReadManner, 'frame' | 'hasAliases'> {
  readonly maxRows: number
  readonly maxBytes?: number | undefined
}

/**
 * Fetches the next batch while the consumer writes the last. No file depends on the names of the database's own types
 * or on the table of a column, so these are not asked for: until the last row, the session answers nothing else.
 */
export async function* streamRows(
  connection: PostgresConnection,
  session: PostgresSession,
  sql: string,
  params?: readonly unknown[],
  csv?: CsvExportOptions,
): AsyncGenerator<ExportBatch> {
  const lines = csv && new CsvLines(csv)
  let columns: ColumnMeta[] | undefined
  for await (const batch of batches(connection, session, sql, params, {
    ahead: true,
    lines,
  })) {
    const { fields, rows, written } = whole(batch)
    const isFirst = columns === undefined
    columns ??= fields.map(toColumn)
    if (isFirst || rows.length > 0 || written?.rowCount) yield { columns, rows, written }
  }
}

/**
 * Yields batches until the statement has completed. When the caller stops earlier, the statement is closed.
 */
async function* batches(
  connection: PostgresConnection,
  session: PostgresSession,
  sql: string,
  params?: readonly unknown[],
  {
    ahead = false,
    wantedRows = Infinity,
    batchBytes = Infinity,
    lines,
    finishesWrites = false,
    frame,
    endsAtOnce = false,
    hasServerNames,
  }: BatchOptions = {},
): AsyncGenerator<Batch> {
  assertNotCancelled(session)
  const statement = session.open(sql, params, {
    ...frame,
    lines,
    hasServerNames,
  })
  let missingRows = wantedRows
  let isAtRest = false
  let next: Promise<Batch> | undefined = statement.read(
    endsAtOnce ? missingRows : Math.min(FIRST_BATCH_ROWS, missingRows),
    batchBytes,
    { endsThen: endsAtOnce },
  )
  try {
    while (next) {
      const batch: Batch = await next
      next = undefined
      missingRows -= batch.rows.length
      const readOn = () => {
        const batchRows = batch.written
          ? nextLines(batch.written)
          : nextCursorChunk(batch.rows, MAX_BATCH_ROWS)
        return statement.read(Math.max(1, Math.min(batchRows, missingRows)), batchBytes)
      }
      if (ahead && !batch.completed) {
        next = readOn()
        next.catch(() => {}) // reported when its turn comes, or not at all
      }
      isAtRest = !batch.completed && !next
      yield batch
      isAtRest = false
      if (!batch.completed) next ??= readOn()
    }
  } finally {
    await next?.catch(() => {})
    if (isAtRest && finishesWrites) await finishWrites(session, sql, statement)
    await connection.closeStatement(session, statement)
  }
}

/** How many lines to fetch next, judged by those that came last. */
function nextLines({ rowCount, pieces }: WrittenRows): number {
  const bytes = pieces.reduce((sum, piece) => sum + piece.length, 0)
  if (bytes === 0) return FIRST_CURSOR_CHUNK
  return Math.min(Math.ceil((BATCH_OF_LINES_BYTES * rowCount) / bytes), MAX_LINES)
}

interface BatchOptions extends Pick<ReadManner, 'frame' | 'hasServerNames'> {
  readonly endsAtOnce?: boolean
  readonly lines?: CsvLines | undefined
  readonly ahead?: boolean
  readonly wantedRows?: number
  readonly batchBytes?: number
  readonly finishesWrites?: boolean
}

/** A function that is called for each row would else do its work for those that are shown, and no others. */
async function finishWrites(
  session: PostgresSession,
  sql: string,
  statement: Statement,
): Promise<void> {
  // Similar servers run one statement at a time, and would end this one for the question.
  const ask = (question: string, params: unknown[]) =>
    statement.ask({ sql: question, params, hasServerNames: true })
  if (session.tellsWrites && (await callsWriter(session, sql, ask))) {
    await statement.read(undefined, 0)
  }
}

// What the server gives only as a number is asked for outside the user's transaction. Should the aux session
// wait for a lock that this very transaction holds, the columns stay as they are instead of waiting for ever.
async function describeColumns(
  connection: PostgresConnection,
  session: PostgresSession,
  fields: readonly Field[],
  { hasAliases = true }: Pick<ReadManner, 'hasAliases'>,
): Promise<ColumnMeta[]> {
  const columns = fields.map(toColumn)
  const { customTypes, sourceNames } = connection
  if (!customTypes || !sourceNames) return columns
  const oids = customTypes.unknownIn(columns)
  const tables = hasAliases ? sourceNames.unknownIn(fields) : []
  const learn = async (aux: PostgresSession) => {
    if (oids.length > 0) await customTypes.learn(aux, oids)
    if (tables.length > 0) await sourceNames.learn(aux, tables)
  }
  const mayAskHere = !session.isInTransaction // a failure would abort it
  if (session.role === 'aux' || (mayAskHere && connection.awaitsSecondSession)) {
    await learn(session).catch(() => {})
  } else if (connection.hasOneSession) {
    if (mayAskHere) await learn(session).catch(() => {})
  } else if (oids.length + tables.length > 0 && !customTypes.isAwaited) {
    customTypes.isAwaited = true // later reads do not wait a second time for the same answer
    const learnt = connection.sideSession
      .use(learn, { isRead: true })
      .catch(() => {})
      .finally(() => (customTypes.isAwaited = false))
    await settledWithin(NAMES_WAIT_MS, learnt)
  }
  const outdated = hasAliases ? sourceNames.takeOutdated(fields) : []
  if (outdated.length > 0) {
    const renew = (aux: PostgresSession) => sourceNames.learn(aux, outdated)
    connection.sideSession.use(renew, { isRead: true }).catch(() => {}) // the old names serve until then
  }
  return sourceNames.describe(customTypes.describe(columns), fields)
}
