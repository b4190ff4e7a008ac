// After an import with ids, the sequence behind the column would hand out the same ones again, and the application's own
// inserts would fail. So it goes on after the highest id.

import { ConnectionLostError } from '../../../shared/errors/connection-lost'
import type { ImportJobSpec, ImportResult } from '../../../shared/imports/import-job'
import { qualifiedName, quoteIdent } from '../../../shared/sql/postgres-names'
import { serverErrorText } from '../../message-with-detail'
import { AtomicChange } from '../atomic-change'
import type { PostgresSession } from '../session'

/** Returns what to tell the user; undefined when no sequence was behind. Refused, it leaves the import as it is. */
export async function continueNumbering(
  session: PostgresSession,
  { schema, table, columns }: Pick<ImportJobSpec, 'schema' | 'table' | 'columns'>,
): Promise<ImportResult['numbering']> {
  const name = qualifiedName(schema, table)
  const imported = columns.map(({ target }) => target)
  const messages: string[] = []
  let isBehind = false
  for (const [column, sequence] of await sequencesOf(session, name, imported)) {
    const change = await AtomicChange.begin(session, 'ketrel_import_numbering')
    try {
      const highest = `SELECT max(${quoteIdent(column)}) AS id FROM ${name}`
      const { rows } = await session.ask(
        `SELECT setval($1::regclass, id) FROM (${highest}) highest, ${sequence}
        WHERE id > last_value OR (id = last_value AND NOT is_called)`,
        [sequence],
      )
      await change.keep()
      if (rows[0]) messages.push(`New rows get the next ${column} after ${rows[0][0] as string}.`)
    } catch (error) {
      if (error instanceof ConnectionLostError) throw error
      await change.undo()
      isBehind = true
      messages.push(
        `New rows may get a ${column} that is taken, since its sequence could not be moved: ` +
          `${serverErrorText(error)}. Its owner can run: SELECT setval('${sequence}', max(${quoteIdent(column)})) FROM ${name};`,
      )
    }
  }
  return messages.length > 0 ? { message: messages.join(' '), isBehind } : undefined
}

/** Empty also on similar servers that number their rows in another way. */
async function sequencesOf(
  session: PostgresSession,
  table: string,
  columns: readonly string[],
): Promise<[column: string, sequence: string][]> {
  const question = await AtomicChange.begin(session, 'ketrel_import_numbering')
  try {
    const { rows } = await session.ask(SEQUENCES_SQL, [table, JSON.stringify(columns)])
    await question.keep()
    return rows as [string, string][]
  } catch (error) {
    if (error instanceof ConnectionLostError) throw error
    await question.undo()
    return []
  }
}

const SEQUENCES_SQL = `
  SELECT name, sequence
  FROM json_array_elements_text($2::json) name, pg_get_serial_sequence($1, name) sequence
  WHERE sequence IS NOT NULL`
