// May a model's own read call these functions? Those of the server are judged by their names. Of all others only the
// catalogue knows whether they do more than read: send a request, write a file, call a program.

import { hasUnknownCall, skeletonsOfCalls } from '../../shared/sql/function-calls'
import { ONLY_READS_HERE } from '../statement-refusals'
import { calledFunctionsSql, namesIn } from './may-write-by-function'
import type { PostgresSession } from './session'

export async function refuseOwnFunctions(session: PostgresSession, sql: string): Promise<void> {
  if (!session.seesFunctions) {
    if (!hasUnknownCall(sql)) return
    throw new Error(`${ONLY_READS_HERE} (this login may not look up what its functions do)`)
  }
  const called = new Set(
    skeletonsOfCalls(sql).flatMap((skeleton) =>
      [...skeleton.matchAll(NAME)].flatMap(([, dot, name, open]) => (dot || open ? [name!] : [])),
    ),
  )
  const { names } = namesIn(sql)
  const calls = names.filter((name) => called.has(name.toLowerCase()))
  const { rows } = await session.ask(OWN_VOLATILE_SQL, [calls, names])
  const [name] = rows[0] ?? []
  if (name === undefined) return
  throw new Error(
    `${ONLY_READS_HERE} (${String(name)}() belongs to this database and may do more than read: only the user can run it)`,
  )
}

/** Also `url.http_get` is a call, with the column before the dot. */
const NAME = /(\. ?)?([a-z_\x80-\uffff][\w$\x80-\uffff]*)( ?\()?/g

// Functions that only make up keys and those for the server's own figures are allowed.
const OWN_VOLATILE_SQL = calledFunctionsSql(`
  p.provolatile = 'v'
  AND p.pronamespace NOT IN ('pg_catalog'::regnamespace, 'information_schema'::regnamespace)
  AND p.proname !~ '^(uuid_generate_|gen_random_|gen_salt$|pg_stat_|pgstat|pg_buffercache_(pages|summary|usage))'`)
