// The rows that a statement gave, with all that the page shows beside them.

import { z } from 'zod'
import { TxnState } from '../history/txn-state'
import type { DateOrder } from '../imports/iso-dates'
import type { VariableValues } from '../settings/variable-values'

export const RowField = z.object({
  name: z.string(),
  isRow: z.literal(true).optional(), // which has fields of its own
})
export type RowField = z.infer<typeof RowField>

// A column of a table from which the values of a result's column come, or may come.
export const ColumnSource = z.object({
  name: z.string(),
  // Missing for values that are copied. "possible" is any column of a table that was read: nobody knows which it is.
  // "beside" is no column, but a name that stands elsewhere: that of the table, or a text of the condition.
  use: z.enum(['computed', 'possible', 'beside']).optional(),
})
export type ColumnSource = z.infer<typeof ColumnSource>

/** Names the source of a value that comes from no column, such as a count. */
export const NO_COLUMN = ''

export const ColumnMeta = z.object({
  name: z.string(),
  dataTypeID: z.int(), // the engine's own number for the type; 0 where it has none
  dataTypeName: z.string(),
  sourceName: z.string().optional(), // of the table's column, where an alias hides it
  sources: z.array(ColumnSource).optional(), // all that a statement's text leaves possible, for a model's reads
  noEquality: z.literal(true).optional(), // an edit cannot compare the column's old value
  rowFields: z.array(RowField).optional(), // each cell is a whole row, or a list of them, as PostgreSQL writes one
  onlyTexts: z.literal(true).optional(), // a cell such as \x00ff is a text, where it might stand for bytes
  pivotedFrom: z.string().optional(), // the name is itself a value of this column
})
export type ColumnMeta = z.infer<typeof ColumnMeta>

export const PgNotice = z.object({
  message: z.string(),
  severity: z.string().optional(), // a missing one is shown as NOTICE
  code: z.string().optional(),
  detail: z.string().optional(),
  hint: z.string().optional(),
  where: z.string().optional(),
})
export type PgNotice = z.infer<typeof PgNotice>

// Cells in column order. A driver sends null, booleans, numbers, texts, and lists and records of
// these; bytes travel as "\x" with two hexadecimal digits each, big integers as decimal text.
export type Row = unknown[]
export const Row = z.custom<Row>(Array.isArray, 'Invalid input: expected a row')

/** A procedure may return several tables; those behind the first travel with it. */
export interface FurtherResult {
  readonly columns: ColumnMeta[]
  readonly rows: Row[]
  readonly rowCount: number
  readonly truncated: boolean
}

// A result may hold hundreds of thousands of rows, so only its envelope and its first row are
// looked at: the rest comes from our own worker and passes as it is.
export const QueryResult = z.object({
  columns: z.array(ColumnMeta),
  rows: z.custom<Row[]>(isListOfRows, 'Invalid input: expected a list of rows'),
  rowCount: z.number(), // the rows kept; the rows changed when there are no columns
  durationMs: z.number(),
  further: unchecked<FurtherResult[]>(),
  command: unchecked<string>(),
  truncated: unchecked<boolean>(), // reading stopped at the row or the byte cap
  notices: unchecked<PgNotice[]>(),
  txnState: unchecked<TxnState>(), // only from the primary session
  dateOrder: unchecked<DateOrder>(), // in which this session reads 04/03/2024; absent for month first
  backslashEscapes: unchecked<boolean>(), // within '…' in this session; absent where it does as the engine usually does
  usedDatabase: unchecked<string>(), // MySQL: the one that a USE has chosen in this session
  sql: unchecked<string>(), // set by the page, when a tab keeps the result
  boundSql: unchecked<string>(), // set there too: with the values of its query variables written in, except secrets
  secretValues: unchecked<VariableValues>(), // of the variables left in it: to read the rows again, never to be stored
  // Set there too, for the page of a table:
  places: unchecked<{ readonly page: number }>(), // the same one for as long as each row stands where it stood
  wasSaved: unchecked<boolean>(), // since the page was read, so that rows of the next one may have moved up
  deletedRows: unchecked<ReadonlySet<number>>(), // deleted since they were read, by their indexes
  newRows: unchecked<ReadonlyMap<number, string>>(), // of these, the places of staged new rows, with their ids
})
export type QueryResult = z.infer<typeof QueryResult>

export function isListOfRows(value: unknown): boolean {
  return Array.isArray(value) && (value.length === 0 || Array.isArray(value[0]))
}

function unchecked<T>() {
  return z.custom<T>().optional()
}
