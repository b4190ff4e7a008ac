// Reading a file into a table: the picked file, its preview, the run and how it ended.

import { z } from 'zod'

export const ImportFormat = z.enum(['csv', 'tsv', 'json', 'ndjson', 'sql'])
export type ImportFormat = z.infer<typeof ImportFormat>

export const ImportCsvOptions = z.object({
  delimiter: z.string().length(1),
  quote: z.string().max(1), // empty: no quoting
  header: z.boolean(),
  nullString: z.string().nullable(), // null: no field reads as NULL
  exported: z.enum(['guarded', 'plain']).optional(), // for a file that Ketrel wrote; guarded: with apostrophes before formulas
  linesAbove: z.int().min(0).optional(), // the table, such as a bank's address; they are left out
  nullWord: z.boolean().optional(), // with an empty nullString, the word NULL reads as NULL, too
})
export type ImportCsvOptions = z.infer<typeof ImportCsvOptions>

export const ImportPickResult = z.object({
  path: z.string(),
  name: z.string(),
  size: z.number().min(0),
  format: ImportFormat.nullable(), // null when the file's ending names none
})
export type ImportPickResult = z.infer<typeof ImportPickResult>

export const ImportPreviewRequest = z.object({
  path: z.string().min(1),
  format: ImportFormat,
  csv: ImportCsvOptions.partial().optional(), // what the user fixed; the preview finds the rest
})
export type ImportPreviewRequest = z.infer<typeof ImportPreviewRequest>

export const ImportPreviewResult = z.object({
  path: z.string(),
  format: ImportFormat,
  size: z.number().min(0),
  csv: ImportCsvOptions.optional(), // as used, what was detected included
  columns: z.array(z.string()),
  rows: z.array(z.array(z.string().nullable())),
  types: z.array(z.string()),
  // CSV: the places of columns in which 1.234 may mean one thousand two hundred and thirty-four
  grouped: z.array(z.int()).optional(),
  statements: z.array(z.string()).optional(),
  truncated: z.boolean(), // only the beginning of the file was read
})
export type ImportPreviewResult = z.infer<typeof ImportPreviewResult>

export const ImportJobSpec = z.object({
  jobId: z.string().min(1),
  connectionGen: z.int().min(0),
  filePath: z.string().min(1),
  format: ImportFormat,
  schema: z.string().min(1),
  table: z.string().min(1),
  csv: ImportCsvOptions.optional(),
  columns: z
    .array(
      z.object({
        target: z.string().min(1),
        source: z.union([z.int().min(0), z.string()]), // a column's position, or a JSON key
        // Of a new table, when its type is the preview's proposal. A value that would not be kept ends the import.
        proposedType: z.string().optional(),
      }),
    )
    .max(1_600), // PostgreSQL's most columns in a table
  // All columns that the preview found, imported or not. The import reports values that lie outside of them.
  fileColumns: z.array(z.string()).optional(),
  preStatements: z.array(z.string().min(1)).max(200).default([]),
  batchRows: z.int().min(1).max(10_000).optional(), // absent means 1,000
})
export type ImportJobSpec = z.infer<typeof ImportJobSpec>

export const ImportProgress = z.object({
  jobId: z.string(),
  rowsRead: z.int().min(0),
  rowsImported: z.int().min(0), // not yet committed
  bytesRead: z.number().min(0),
  totalBytes: z.number().min(0),
})
export type ImportProgress = z.infer<typeof ImportProgress>

export const ImportResult = z.object({
  jobId: z.string(),
  rowsImported: z.int().min(0), // committed; 0 unless ok
  rowsRead: z.int().min(0),
  statements: z.int().min(0).optional(),
  ok: z.boolean(),
  cancelled: z.boolean().optional(),
  leftOut: z.array(z.string()).optional(), // JSON keys that first occur behind the preview, or settings
  // How the ids of new rows go on after those of the file. Behind: an insert may get one that is taken.
  numbering: z.object({ message: z.string(), isBehind: z.boolean() }).optional(),
  error: z
    .object({
      message: z.string(),
      row: z.int().min(1).optional(), // the file line, record or statement that failed
      sample: z.string().optional(),
      mayBeCommitted: z.literal(true).optional(), // the commit was sent, and not answered
    })
    .optional(),
})
export type ImportResult = z.infer<typeof ImportResult>
