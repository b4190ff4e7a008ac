// Writing the rows of a result to a file.

import { z } from 'zod'
import { ColumnMeta, Row } from '../results/query-result'

export const ExportFormat = z.enum(['csv', 'json', 'sql'])
export type ExportFormat = z.infer<typeof ExportFormat>

// These options are also stored in the settings, where a bad value takes its default and
// leaves the others as they are.
export const CsvExportOptions = z.object({
  delimiter: z.enum([',', ';', '\t', '|']).default(',').catch(','),
  header: z.boolean().default(true).catch(true),
  quote: z.enum(['"', "'"]).default('"').catch('"'),
  nullAs: z.enum(['empty', 'NULL']).default('empty').catch('empty'),
  lineEnding: z.enum(['lf', 'crlf']).default('lf').catch('lf'),
  formulaGuard: z.boolean().optional().catch(true), // absent means on
})
export type CsvExportOptions = z.infer<typeof CsvExportOptions>

/** The columns of a table whose values the server sets by itself, by their names. */
export const InsertRules = z.object({
  computed: z.array(z.string()), // no statement may bring a value for them
  identity: z.string().optional(), // takes a value only with OVERRIDING SYSTEM VALUE
})
export type InsertRules = z.infer<typeof InsertRules>

export const ExportSaveRequest = z.object({
  format: ExportFormat,
  defaultPath: z.string().min(1),
  columns: z.array(ColumnMeta),
  rows: z.array(Row).optional(), // written when present; otherwise `sql` is read again, uncapped
  sql: z.string().optional(),
  params: z.array(z.unknown()).optional(),
  isOfTable: z.boolean().optional(), // `sql` is our own query for a table
  targetTable: z.string().optional(), // qualified and quoted, for INSERT statements
  insertRules: InsertRules.optional(), // of that table
  jobId: z.string().optional(),
})
export type ExportSaveRequest = z.infer<typeof ExportSaveRequest>

export const ExportSaveResult = z.discriminatedUnion('ok', [
  z.object({
    ok: z.literal(true),
    filePath: z.string(),
    rowCount: z.int().min(0),
    bytesWritten: z.int().min(0),
  }),
  z.object({ ok: z.literal(false), canceled: z.literal(true) }),
])
export type ExportSaveResult = z.infer<typeof ExportSaveResult>

export const ExportProgress = z.object({
  jobId: z.string(),
  rowCount: z.int().min(0),
  bytesWritten: z.number().min(0),
})
export type ExportProgress = z.infer<typeof ExportProgress>
