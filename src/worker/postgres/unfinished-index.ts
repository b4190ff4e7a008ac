// What fails or is cancelled while it builds an index without locking the table leaves that index behind: of no use, and
// yet in the way of the next attempt.

import { namesIn } from './may-write-by-function'
import type { PostgresSession } from './session'

interface InvalidIndex {
  readonly oid: string
  readonly name: string
  readonly sql: string // its name as one writes it
}

/**
 * To be called before the statement runs. Returns a function that tells, after it has failed, which index it has left
 * behind. An index that was there before is left unnamed, even when it has the same name: somebody else may just be
 * building it.
 */
export async function watchUnfinishedIndex(
  session: PostgresSession,
  statement: string,
): Promise<() => Promise<string | undefined>> {
  const read = () => invalidIndexes(session).catch(() => undefined)
  const before = await read()
  return async () => {
    const after = before && (await read())
    const isNew = ({ oid }: InvalidIndex) => !before?.some((index) => index.oid === oid)
    const { names } = namesIn(statement)
    // The server may have named it after its table, or after the index that it was to replace.
    const isNamedAfter = ({ name }: InvalidIndex) =>
      names.some((known) => name.startsWith(`${known}_`))
    const made = after?.filter(isNew) ?? []
    const index = made.find(({ name }) => names.includes(name)) ?? made.find(isNamedAfter)
    return (
      index && `The index ${index.sql} was left behind unfinished: drop it before you try again.`
    )
  }
}

async function invalidIndexes(session: PostgresSession): Promise<InvalidIndex[]> {
  const { rows } = await session.ask(
    `SELECT indexrelid::text, relname::text, indexrelid::regclass::text
     FROM pg_index JOIN pg_class ON pg_class.oid = indexrelid WHERE NOT indisvalid`,
  )
  return rows.map(([oid, name, sql]) => ({
    oid: String(oid),
    name: String(name),
    sql: String(sql),
  }))
}
