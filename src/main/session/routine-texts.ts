// What do the routines, triggers and views of a server say? Their texts are searched for names there, so that only those
// arrive that matter.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { hasCode } from '../../shared/errors/error-code'
import { errorInfoOf } from '../../shared/errors/error-info'
import { isServerAnswer } from '../../shared/errors/server-answer'
import type { Row } from '../../shared/results/query-result'
import { withNamesInBackquotes } from '../../shared/sql/session-values'
import { SqlPieces } from '../../shared/sql/sql-pieces'
import { sqlReading } from '../../shared/sql/sql-reading'
import { logger } from '../log/logger'

/** Runs a read of our own in the user's session. */
export type Ask = (sql: string, params?: unknown[]) => Promise<readonly Row[]>

export interface Routine {
  /** What a statement names to run it: for a trigger, its table. */
  readonly name: string
  readonly body: string
  readonly kind: 'routine' | 'trigger' | 'view'
  /** Where MySQL looks for a table that the body names without one. */
  readonly database?: string | undefined
}

/** Returns the routines, triggers and views whose text holds one of the names. Undefined when the server did not say. */
export async function routinesThatName(
  names: readonly string[],
  engine: ConnectionEngine,
  ask: Ask,
): Promise<Routine[] | undefined> {
  if (names.length === 0) return []
  const places = names.map((_, index) => `$${index + 1}`)
  return readRoutines((CATALOGUES[engine] ?? inPostgres)(places), names, engine, ask)
}

/** Returns the routines whose text fits a pattern of the server's own. */
export function routinesLike(
  pattern: string,
  engine: ConnectionEngine,
  ask: Ask,
): Promise<Routine[] | undefined> {
  const sql =
    engine === 'mysql'
      ? `SELECT routine_name, routine_definition, 'routine', routine_schema FROM information_schema.routines
         WHERE routine_schema NOT IN (${SYSTEM_SCHEMAS}) AND LOWER(routine_definition) REGEXP $1
         UNION ALL SELECT event_object_table, action_statement, 'trigger', trigger_schema
         FROM information_schema.triggers
         WHERE trigger_schema NOT IN (${SYSTEM_SCHEMAS}) AND LOWER(action_statement) REGEXP $1`
      : `${FUNCTIONS} WHERE body ~* $1`
  return readRoutines(sql, [pattern], engine, ask)
}

async function readRoutines(
  sql: string,
  params: readonly string[],
  engine: ConnectionEngine,
  ask: Ask,
): Promise<Routine[] | undefined> {
  const rows = await askAgain(sql, params, ask)
  return rows?.map(([name, body, kind, database]) => ({
    name: String(name).toLowerCase(),
    // One spelling for each variable.
    body: withNamesInBackquotes(withoutComments(String(body).toLowerCase(), engine)).replace(
      PLAIN_IN_BACKQUOTES,
      '@$1',
    ),
    kind: kind as Routine['kind'],
    database: typeof database === 'string' ? database.toLowerCase() : undefined,
  }))
}

/**
 * The words of a comment would pass for those of a statement, and an apostrophe in it for the start of a text. Content
 * that MySQL runs stays.
 */
export function withoutComments(body: string, engine: ConnectionEngine): string {
  const pieces = new SqlPieces(body, sqlReading(engine))
  let code = ''
  let copied = 0
  while (pieces.next()) {
    const { kind, start, end } = pieces
    if (kind !== 'comment' || /^\/\*m?!/.test(body.slice(start, start + 4))) continue
    code += `${body.slice(copied, start)} `
    copied = end
  }
  return code + body.slice(copied)
}

const PLAIN_IN_BACKQUOTES = /@`([\w.$\u0080-\uffff]+)`/g

/** Returns a variable as the body of a `Routine` has it. */
export function inBody(variable: string): string {
  const quoted = `@\`${variable.slice(1)}\``
  return quoted.replace(PLAIN_IN_BACKQUOTES, '@$1')
}

/** Returns how the text of a routine may begin to name a variable. */
export function spellingsOf(variable: string): string[] {
  return ['', '`', "'", '"'].map((quote) => `@${quote}${variable.slice(1)}`)
}

const SYSTEM_SCHEMAS = `'sys', 'mysql', 'information_schema', 'performance_schema'`

function inMysql(places: readonly string[]): string {
  const find = (table: string, name: string, body: string) => {
    const kind = table.slice(0, -1)
    const named = places.map((place) => `LOCATE(${place}, LOWER(${body})) > 0`).join(' OR ')
    const schema = `${kind === 'view' ? 'table' : kind}_schema`
    return `SELECT ${name}, ${body}, '${kind}', ${schema} FROM information_schema.${table}
      WHERE ${schema} NOT IN (${SYSTEM_SCHEMAS}) AND (${named})`
  }
  return [
    find('triggers', 'event_object_table', 'action_statement'),
    find('routines', 'routine_name', 'routine_definition'),
    find('views', 'table_name', 'view_definition'), // an INSERT into one fires the triggers of its table
  ].join(' UNION ALL ')
}

// Its views and macros look for what they name each time they run, and find the temporary table first.
function inDuckdb(places: readonly string[]): string {
  const named = places.map((place) => `contains(lower(body), ${place})`).join(' OR ')
  return `SELECT DISTINCT name, body, kind FROM (
      SELECT view_name AS name, sql AS body, 'view' AS kind FROM duckdb_views() WHERE NOT internal
      UNION ALL SELECT function_name, macro_definition, 'routine' FROM duckdb_functions()
      WHERE macro_definition IS NOT NULL AND NOT internal
    ) WHERE ${named}`
}

// A table reads the session where one of its columns gets such a value by default.
function inSqlite(places: readonly string[]): string {
  const named = places.map((place) => `instr(lower(sql), ${place}) > 0`).join(' OR ')
  return `SELECT tbl_name, sql, CASE type WHEN 'view' THEN type ELSE 'trigger' END FROM sqlite_schema
    WHERE (type IN ('view', 'trigger') OR lower(sql) LIKE '%default%last_insert_rowid%') AND (${named})`
}

const FUNCTIONS = `SELECT DISTINCT pg_catalog.lower(name), body, 'routine' FROM
  (SELECT proname::text AS name, CASE prosrc WHEN '' THEN pg_catalog.pg_get_functiondef(oid) ELSE prosrc END AS body
   FROM pg_catalog.pg_proc WHERE pronamespace <> '11') AS functions`

// PostgreSQL keeps what views, triggers and the like use by its number, and only functions as text.
function inPostgres(places: readonly string[]): string {
  const named = places
    .map((place) => `pg_catalog.strpos(pg_catalog.lower(body), ${place}) > 0`)
    .join(' OR ')
  const users = [
    ['rewrite', 'ev_class', 'view'],
    ['trigger', 'tgrelid', 'trigger'],
    ['attrdef', 'adrelid', 'trigger'],
    ['constraint', 'conrelid', 'trigger'],
    ['policy', 'polrelid', 'view'],
  ].map(
    ([catalogue, relation, kind]) =>
      `SELECT 'pg_catalog.pg_${catalogue}'::regclass::oid AS class, oid, ${relation} AS relation, '${kind}' AS kind ` +
      `FROM pg_catalog.pg_${catalogue}`,
  )
  return `${FUNCTIONS} WHERE ${named} UNION ALL
    SELECT DISTINCT pg_catalog.lower(relname::text), used.name, users.kind FROM pg_catalog.pg_depend AS depends
    JOIN (SELECT 'pg_catalog.pg_proc'::regclass::oid AS class, oid, pg_catalog.lower(proname::text) AS name
            FROM pg_catalog.pg_proc
          UNION ALL SELECT 'pg_catalog.pg_class'::regclass::oid, oid, pg_catalog.lower(relname::text)
            FROM pg_catalog.pg_class) AS used
      ON refclassid = used.class AND refobjid = used.oid
    JOIN (${users.join(' UNION ALL ')}) AS users ON classid = users.class AND objid = users.oid
    JOIN pg_catalog.pg_class AS relations ON relations.oid = users.relation
    WHERE used.name IN (${places.join()}) AND relnamespace <> '11'`
}

/**
 * Returns which of these tables and views of PostgreSQL call a function that fits the pattern, in a default or when
 * they are read. The server itself notes only the user's functions as used by them.
 */
export async function relationsThatCall(
  pattern: string,
  names: readonly string[],
  ask: Ask,
): Promise<string[]> {
  if (names.length === 0) return []
  const rows = await askAgain(
    `WITH RECURSIVE used (name, class, object) AS (
       SELECT pg_catalog.lower(relname::text), 'pg_catalog.pg_class'::regclass::oid, oid FROM pg_catalog.pg_class
       WHERE relnamespace <> '11' AND pg_catalog.lower(relname::text) IN (${placesOf(names)})
       UNION SELECT name, refclassid, refobjid FROM used
       JOIN pg_catalog.pg_rewrite AS rules ON ev_class = object AND class = 'pg_catalog.pg_class'::regclass
       JOIN pg_catalog.pg_depend ON classid = 'pg_catalog.pg_rewrite'::regclass AND objid = rules.oid)
     SELECT DISTINCT name FROM used, (
       SELECT ':funcid (' || pg_catalog.string_agg(oid::text, '|') || ') ' AS calls FROM pg_catalog.pg_proc
       WHERE pronamespace = '11' AND proname || '(' ~ $${names.length + 1}) AS functions
     WHERE CASE class WHEN 'pg_catalog.pg_proc'::regclass
       THEN (SELECT prosrc FROM pg_catalog.pg_proc WHERE oid = object) ~* $${names.length + 1}
       ELSE (SELECT pg_catalog.string_agg(ev_action::text, '') FROM pg_catalog.pg_rewrite
             WHERE ev_class = object AND ev_type = '1') ~ calls
         OR (SELECT pg_catalog.string_agg(adbin::text, '') FROM pg_catalog.pg_attrdef WHERE adrelid = object) ~ calls END`,
    [...names, pattern],
    ask,
  )
  return (rows ?? []).map(([name]) => String(name))
}

function placesOf(names: readonly string[]): string {
  return names.map((_, index) => `$${index + 1}`).join()
}

const CATALOGUES: Partial<Record<ConnectionEngine, (places: readonly string[]) => string>> = {
  mysql: inMysql,
  duckdb: inDuckdb,
  sqlite: inSqlite,
}

/**
 * Returns what may run a statement on any table whose name it is given, by the names of those of these lost tables
 * whose name another one has. Without such a table, a statement meant for the lost one fails by itself.
 */
export async function runnersOfNames(
  tables: readonly string[],
  ask: Ask,
): Promise<ReadonlyMap<string, readonly string[]>> {
  if (tables.length === 0) return new Map()
  const rows = await askAgain(
    `WITH functions AS (
       SELECT pg_catalog.lower(proname::text) AS name, prosrc FROM pg_catalog.pg_proc
       WHERE pronamespace <> '11' AND EXISTS (
         SELECT FROM pg_catalog.pg_type AS types WHERE types.oid = ANY (proargtypes)
         AND (typcategory NOT IN ('B', 'D', 'N', 'T') OR typname ~ '^(oid|reg)'))),
     runners AS (SELECT * FROM functions WHERE prosrc ~* '\\m(execute\\M|spi_)')
     SELECT DISTINCT pg_catalog.lower(relname::text), 'table' FROM pg_catalog.pg_class
     WHERE relpersistence <> 't' AND pg_catalog.lower(relname::text) IN (${placesOf(tables)})
     UNION ALL SELECT DISTINCT name, 'routine' FROM runners
     UNION ALL SELECT DISTINCT name, 'routine' FROM functions WHERE prosrc ~* (
       SELECT '\\m(' || pg_catalog.string_agg(name, '|') || ')\\s*\\(' FROM (
         SELECT name FROM runners WHERE name ~ '^\\w+$'
         ORDER BY pg_catalog.length(prosrc) LIMIT ${MOST_WRAPPED}) AS shortest)`,
    tables,
    ask,
  )
  const named = (kind: string) =>
    (rows ?? []).filter((row) => row[1] === kind).map(([name]) => String(name))
  const runners = [...named('routine'), BLOCK]
  return new Map(named('table').map((table) => [table, runners]))
}

const MOST_WRAPPED = 40 // of the shortest, which others use to run whatever they make
/** The name by which a DO of PostgreSQL counts as such a routine. */
export const BLOCK = 'do'

/**
 * Somebody who changes tables at the same moment can make the server refuse such a question, and a busy server may
 * need longer than a statement may take. Undefined when it never answers.
 */
async function askAgain(
  sql: string,
  params: readonly string[],
  ask: Ask,
): Promise<readonly Row[] | undefined> {
  for (let left = MOST_TRIES; left > 0; left--) {
    try {
      return await ask(sql, [...params])
    } catch (error) {
      const info = errorInfoOf(error)
      // On MySQL, the user's time limit holds for this question too.
      if (!isServerAnswer(info) && !hasCode(info, 'STATEMENT_TIMED_OUT')) throw error
      if (KNOWS_NO_SUCH.has(info?.errno ?? 0)) return []
      logger.warn('[ketrel] the server did not say what its routines use', error)
    }
  }
  return undefined
}

const MOST_TRIES = 3
// Old servers, and those that only speak like MySQL, have no such tables or columns.
const KNOWS_NO_SUCH = new Set([1054, 1064, 1109, 1146])
