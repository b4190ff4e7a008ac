// After an import with ids, the sequence behind the column would hand out the same ones again, and the application's own
// inserts would fail. So it goes on after the highest id. The last id of all is passed over, since nothing could come
// after it: files have it for what is unknown.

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
  for (const [column, sequence, last, isReadable] of await sequencesOf(session, name, imported)) {
    const id = quoteIdent(column)
    const change = await AtomicChange.begin(session, 'ketrel_import_numbering')
    try {
      const { rows } = await session.ask(
        `SELECT setval($1::regclass, highest), EXISTS (SELECT FROM ${name} WHERE ${id} >= ${last})
        FROM (SELECT max(${id}) AS highest FROM ${name} WHERE ${id} < ${last}) ids,
          ${isReadable ? sequence : SEEN_BY_USERS} state
        WHERE highest > last_value OR (highest = last_value AND NOT is_called)`,
        [sequence],
      )
      await change.keep()
      for (const [highest, hasLast] of rows) {
        messages.push(`New rows get the next ${column} after ${highest as string}.`)
        if (hasLast) messages.push(`${last}, the last one possible, is passed over.`)
      }
    } catch (error) {
      if (error instanceof ConnectionLostError) throw error
      await change.undo()
      isBehind = true
      messages.push(
        `New rows may get a ${column} that is taken, since its sequence could not be moved: ` +
          `${serverErrorText(error)}. Its owner can run: SELECT setval('${sequence}', max(${id})) FROM ${name} WHERE ${id} < ${last};`,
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
): Promise<SerialColumn[]> {
  const question = await AtomicChange.begin(session, 'ketrel_import_numbering')
  try {
    const { rows } = await session.ask(SEQUENCES_SQL, [table, JSON.stringify(columns)])
    await question.keep()
    return rows as SerialColumn[]
  } catch (error) {
    if (error instanceof ConnectionLostError) throw error
    await question.undo()
    return []
  }
}

type SerialColumn = [column: string, sequence: string, last: string, isReadable: boolean]

// A column may be narrower than its sequence, as in databases that began before version 10.
const SEQUENCES_SQL = `
  SELECT name, sequence,
    least(seqmax, CASE atttypid WHEN 'int2'::regtype THEN 32767 WHEN 'int4'::regtype THEN 2147483647 END)::text,
    has_sequence_privilege(sequence, 'SELECT')
  FROM json_array_elements_text($2::json) name
  CROSS JOIN pg_get_serial_sequence($1, name) sequence
  JOIN pg_sequence ON seqrelid = sequence::regclass
  JOIN pg_attribute ON attrelid = $1::regclass AND attname = name`

/** The state of a sequence as those see it who may take numbers from it, but not read it. */
const SEEN_BY_USERS = `(
  SELECT coalesce(last_value, start_value) AS last_value, last_value IS NOT NULL AS is_called
  FROM pg_sequences WHERE format('%I.%I', schemaname, sequencename) = $1::text)`
