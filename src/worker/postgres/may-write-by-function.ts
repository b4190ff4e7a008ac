// Does a query call a function that may write, itself or through a view? Only the server knows what a function
// is declared as. Names are compared without their schema: a wrong yes only costs time.

import type { Row } from '../../shared/results/query-result'
import { hasUnknownCall } from '../../shared/sql/function-calls'
import type { PostgresSession } from './session'

type Ask = (sql: string, params: unknown[]) => Promise<Row[]>

async function mayWriteByFunction(sql: string, ask: Ask): Promise<boolean> {
  const { names, calls } = namesIn(sql)
  return (await ask(MAY_WRITE_SQL, [calls, names])).length > 0
}

/** The same where a login, or a similar server, may not be able to tell: then every unknown function may write. */
export async function callsWriter(
  { tellsWrites, seesFunctions }: PostgresSession,
  sql: string,
  ask: Ask,
): Promise<boolean> {
  return tellsWrites && seesFunctions ? mayWriteByFunction(sql, ask) : hasUnknownCall(sql)
}

/** Returns the names in a statement as the server stores them: in small letters, unless they are quoted. */
export function namesIn(sql: string): { names: string[]; calls: string[] } {
  const names = new Set<string>()
  const calls = new Set<string>()
  for (const { 0: written, index } of sql.matchAll(NAME)) {
    const isQuoted = written.startsWith('"')
    const name = isQuoted ? written.slice(1, -1).replaceAll('""', '"') : written.toLowerCase()
    names.add(name)
    if (CALL.test(sql.slice(index + written.length, index + written.length + LONGEST_GAP))) {
      calls.add(name)
    }
  }
  return { names: [...names], calls: [...calls] }
}

const NAME = /"(?:[^"]|"")*"|[\p{L}_][\p{L}\p{N}_$]*/gu
const CALL = /^\s*\(/
const LONGEST_GAP = 100

// Of the server's functions, only those in the list count. Others count when they are declared volatile,
// which is the default, except for those that only make up keys.
const MAY_WRITE = `(p.provolatile = 'v' AND CASE
  WHEN p.pronamespace <> 'pg_catalog'::regnamespace
    THEN p.proname !~ '^(uuid_generate_|gen_random_|gen_salt$)'
  ELSE p.proname ~ '^(${[
    'nextval|setval|set_config|query_to_xml|lowrite|lo_(creat|from|import|export|put|truncate|unlink)',
    'pg_(try_)?advisory_|pg_(notify|terminate|cancel|reload|rotate|switch|promote|import|restore|clear)',
    'pg_(create|copy|drop|replication|sync|wal_replay|backup|stat_reset)|pg_logical_(emit|slot_get)',
  ].join('|')})' END)`

/** Asks for the functions that are called ($1), or used by the views that are named ($2), and fulfil the condition. */
export const calledFunctionsSql = (condition: string) => `
  WITH RECURSIVE views AS (
    SELECT oid FROM pg_class
    WHERE relkind = 'v' AND relname = ANY ($2::text[]) AND relnamespace <> 'pg_catalog'::regnamespace
    UNION
    SELECT used.oid FROM views
    JOIN pg_rewrite r ON r.ev_class = views.oid
    JOIN pg_depend d ON d.classid = 'pg_rewrite'::regclass AND d.objid = r.oid
      AND d.refclassid = 'pg_class'::regclass
    JOIN pg_class used ON used.oid = d.refobjid AND used.relkind = 'v'),
  called AS (
    SELECT unnest($1::text[]) AS name
    UNION
    SELECT btrim(call[1], '"')
    FROM views, regexp_matches(pg_get_viewdef(oid), '("[^"]+"|[[:alnum:]_$]+)[(]', 'g') AS call)
  SELECT p.proname FROM pg_proc p JOIN called ON p.proname = called.name WHERE ${condition} LIMIT 1`

const MAY_WRITE_SQL = calledFunctionsSql(MAY_WRITE)
