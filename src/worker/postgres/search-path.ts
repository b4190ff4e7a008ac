// In which schemas does the user's session look up plain names? Only newer servers tell by themselves, and not after SET
// ROLE or DROP SCHEMA. So it is asked after what may have changed that, and nothing waits for the answer.

import type { SearchPath } from '../../shared/connections/search-path'
import { hasUnknownCall } from '../../shared/sql/function-calls'
import { looksLikeWriteSql } from '../../shared/sql/looks-like-write-sql'
import { leadingKeyword } from '../../shared/sql/sql-skeleton'
import { sparingTransaction } from './explain'
import type { PostgresSession } from './session'

export type ReadPath = Omit<SearchPath, 'connectionGen'>

/**
 * Whether the SQL names the path, a schema or a role, ends a transaction, or runs code of the database. The question
 * does not follow just any statement: in an open transaction it takes the snapshot, and others see it as the last one.
 */
export function mayChangeSearchPath(statement: string): boolean {
  const sql = statement.slice(0, 100_000) // the rest of a long one is data
  return (
    NAMES_IT.test(sql) ||
    ENDS_OR_RUNS.test(leadingKeyword(sql)) ||
    (!looksLikeWriteSql(sql) && hasUnknownCall(sql))
  )
}

const NAMES_IT = /search_path|\b(?:schema|role|authorization|reset|discard)\b/i
const ENDS_OR_RUNS = /^(?:commit|end|rollback|abort|prepare|call|do|execute)$/

/** Whether a transaction that begins with the statement may still be told how to read. */
export function readsNothing(statement: string): boolean {
  return READS_NOTHING.test(leadingKeyword(statement.slice(0, 100_000)))
}

const READS_NOTHING =
  /^(?:begin|start|set|reset|show|savepoint|release|rollback|lock|listen|unlisten|notify)$/

export async function readSearchPath(session: PostgresSession): Promise<ReadPath> {
  const { rows } = await sparingTransaction(session, (frame) =>
    session.run(PATH_SQL, [], { ...frame, isAside: true }),
  )
  const [schemas, setting] = rows[0] as [string, string]
  return { schemas: JSON.parse(schemas) as string[], setting }
}

// Every name says by itself that the server's own is meant, since anything else would change the path meanwhile.
const PATH_SQL = `SELECT
  pg_catalog.array_to_json(pg_catalog.current_schemas(false))::pg_catalog.text,
  pg_catalog.current_setting('search_path')`
