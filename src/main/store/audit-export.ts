// The audit log as a file for people outside: written page by page, since all of it may not fit
// into memory.

import { writeInParts } from '../../desktop/files/in-file-process'
import type { AuditEntry, AuditExportRequest } from '../../shared/audit/audit-log'
import { errorText } from '../../shared/errors/error-text'
import { csvEscape } from '../../shared/exports/csv-text'

type Format = AuditExportRequest['format']

/**
 * Heading and cell stand in one pair, so the header line and the rows from csvLines keep the same
 * order. A new pair adds a column to both.
 */
const COLUMNS: readonly [heading: string, cell: (entry: AuditEntry) => unknown][] = [
  ['id', (entry) => entry.id],
  ['time', (entry) => new Date(entry.ts).toISOString()],
  ['connection', (entry) => entry.connectionName],
  ['connection_id', (entry) => entry.connectionId],
  ['user', (entry) => entry.dbUser],
  ['source', (entry) => entry.source],
  ['outcome', (entry) => entry.outcome],
  ['affected_rows', (entry) => entry.affectedRows],
  ['duration_ms', (entry) => entry.durationMs],
  ['statement', (entry) => entry.statement],
  ['error', (entry) => entry.error],
  ['prev_hash', (entry) => entry.prevHash],
  ['hash', (entry) => entry.hash],
]

/** Returns the number of rows. */
export async function writeAuditExport(
  path: string,
  format: Format,
  pages: AsyncIterable<readonly AuditEntry[]>,
): Promise<number> {
  // Counts the rows of the pages already handed over. While it is 0, the next page is the first
  // one, which has to open the JSON list.
  let rows = 0
  async function* texts() {
    if (format === 'csv') yield `${COLUMNS.map(([heading]) => heading).join(',')}\n`
    for await (const page of pages) {
      yield format === 'csv' ? csvLines(page) : jsonItems(page, { first: rows === 0 })
      rows += page.length
    }
    // Without rows jsonItems never ran, so both brackets are written here. Otherwise the list is
    // open and needs just its end.
    if (format === 'json') yield rows === 0 ? '[]\n' : '\n]\n'
  }
  try {
    await writeInParts(path, texts())
    return rows
  } catch (cause) {
    const reason = errorText(cause)
    throw new Error(`The audit log was not exported completely: ${reason}`, { cause })
  }
}

function csvLines(entries: readonly AuditEntry[]): string {
  return entries
    .map((entry) => `${COLUMNS.map(([, cell]) => csvEscape(cell(entry))).join(',')}\n`)
    .join('')
}

function jsonItems(entries: readonly AuditEntry[], { first }: { first: boolean }): string {
  // For one row the text is a bracket, a line break, the object, a line break and a bracket. The
  // first character and the last two go, so pages joined by commas read like one call of
  // JSON.stringify.
  const items = JSON.stringify(entries, null, 2).slice(1, -2) // without the brackets of the list
  return (first ? '[' : ',') + items
}
