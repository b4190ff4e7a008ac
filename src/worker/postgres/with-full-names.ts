// Lets the server write every name in an answer with its schema. It leaves out those that the session's search
// path finds, and on another session they may mean another object.

import type { PostgresSession } from './session'

/** The session has its own search path again afterwards, within the user's transaction too. */
export async function withFullNames<Outcome>(
  session: PostgresSession,
  read: () => Promise<Outcome>,
): Promise<Outcome> {
  const isNested = session.isInTransaction
  const [begin, ...undo] = isNested
    ? ['SAVEPOINT ketrel_names', 'ROLLBACK TO ketrel_names', 'RELEASE ketrel_names']
    : ['BEGIN READ ONLY', 'ROLLBACK']
  await session.run(begin!)
  try {
    await session.run("SET LOCAL search_path = ''")
    return await read()
  } finally {
    for (const step of undo) await session.run(step).catch(() => {}) // only a dead session refuses
  }
}
