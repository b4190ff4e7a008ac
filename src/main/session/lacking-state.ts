// May a statement run in a session that took the place of a lost one? Not as long as it uses something that the user
// had set in the one before: it would store NULL, or change another table of the same name.

import { errorInfoOf } from '../../shared/errors/error-info'
import { isServerAnswer } from '../../shared/errors/server-answer'
import type { Row } from '../../shared/results/query-result'
import { logger } from '../log/logger'
import type { SentRequest } from './database-session'
import {
  namesWord,
  variableName,
  type SessionSetting,
  type SessionSettings,
} from './session-settings'
import { isLostConnection } from './worker-failure'

/** Runs a read of our own in the user's session. */
export type Ask = (sql: string, params?: unknown[]) => Promise<readonly Row[]>

/** Thrown instead of running a statement which needs what the new session lacks. */
export class SettingsLostError extends Error {
  override readonly name = 'SettingsLostError'
}

const LOST = 'The connection was lost and opened again, but the new session lacks'

export async function assertNothingLacks(
  settings: SessionSettings,
  request: SentRequest,
  ask: Ask,
): Promise<void> {
  const { named, unnamed, unsure } = settings.lackingFor(request)
  const lacking = [...named, ...(await withoutValue(unsure, ask))]
  if (lacking.length > 0 && !(await dropsNothing(request, ask))) {
    throw new SettingsLostError(
      `${LOST} what this statement uses of the one before: ${lacking.join('; ')}. So it was not run. ` +
        'Set that again first. To begin without it, disconnect and connect.',
    )
  }
  if (unnamed.length > 0) {
    throw new SettingsLostError(
      `${LOST} what was set in the one before: ${unnamed.join('; ')}. This statement was not run. ` +
        'Run that again first, if you need it.',
    )
  }
}

/**
 * Notes the variables of MySQL that triggers and functions read, with the names by which statements run those, and the
 * variables that they may have changed after the user had set them. The same for LAST_INSERT_ID().
 */
export async function noteHiddenUses(
  settings: SessionSettings,
  before: readonly SessionSetting[],
  ask: Ask,
): Promise<void> {
  const variables = before.filter(({ name }) => name.startsWith('@'))
  const names = variables.map(({ name }) => name)
  const routines = await routinesThatName(
    settings.hasWritten ? [...names, 'last_insert_id', '@@identity'] : names,
    ask,
  )
  for (const setting of variables) {
    const { name, isRepeatable, isLacking, mayHaveChanged } = setting
    const uses = routines?.filter(({ body }) => body.includes(name))
    const changes = uses?.some(({ body }) => {
      const [, ...after] = body.split(name)
      return after.some((text) => /^[`"']?\s*:?=/.test(text)) || /\binto\s[^;]*@/.test(body)
    })
    const isRestored = isRepeatable && !isLacking && !(mayHaveChanged && changes !== false)
    if (uses?.length === 0 || isRestored) continue
    const usedBy = uses && (await namesThatLeadTo(uses, ask))
    // When nobody can say which statements use it, the user reads of it before the next one.
    if (usedBy) settings.noteLacking({ ...setting, usedBy })
    else settings.noteLacking({ ...setting, isLacking: false }, true)
  }
  const readers = routines?.filter(({ body }) => comesFirst(body.search(LAST_INSERT), body))
  if (readers?.length) {
    const usedBy = await namesThatLeadTo(readers, ask, comesFirst)
    settings.noteReadsOfLastInsert(usedBy ?? readers.map(({ name }) => name))
  }
}

const LAST_INSERT =
  /\blast_insert_id\s*\(\s*\)|@@(?:session\.|local\.)?(?:identity|last_insert_id)\b/

/** Whether a routine comes to this place before it has added a row itself, to which the server gives a newer number. */
function comesFirst(at: number, body: string): boolean {
  return at >= 0 && !/\b(?:insert|replace)\s[^;]*;/.test(body.slice(0, at))
}

/** Notes the functions of PostgreSQL that have left settings, temporary tables or locks in the session before. */
export async function noteHiddenSettings(
  settings: SessionSettings,
  { calls }: SessionSettings,
  ask: Ask,
): Promise<void> {
  if (calls.size === 0) return
  const find = async (condition: string, params: readonly string[]) => {
    const body = `CASE prosrc WHEN '' THEN pg_catalog.pg_get_functiondef(oid) ELSE prosrc END`
    const sql = `SELECT DISTINCT name, lower(body) FROM (SELECT lower(proname) AS name, ${body} AS body
      FROM pg_catalog.pg_proc WHERE pronamespace <> 11) AS functions WHERE ${condition}`
    const rows = await askAgain(sql, params, ask)
    return rows?.map(([name, body]) => ({ name: String(name), body: String(body) }))
  }
  const keepers = await find('body ~* $1', [KEEPS_IN_SESSION])
  const found =
    keepers &&
    (await namesThatLeadTo(keepers, ask, undefined, (names) =>
      find(
        names.map((_, index) => `position($${index + 1} IN lower(body)) > 0`).join(' OR '),
        names,
      ),
    ))
  if (!found) {
    const [name, request] = [...calls].at(-1)!
    settings.noteLackingCall(name, request)
  }
  for (const name of found ?? []) {
    const request = calls.get(name)
    if (request) settings.noteLackingCall(name, request)
  }
}

const KEEPS_IN_SESSION = [
  String.raw`\mset_config\s*\([^;]*\mfalse\s*\)`,
  String.raw`\mupdate\s+(pg_catalog\.)?pg_settings\M`,
  String.raw`\mcreate\s+((local|global)\s+)?temp(orary)?\s+(table|view|sequence)(?![^;]*\mon\s+commit\s+drop)`,
  String.raw`\mpg_(try_)?advisory_lock`,
].join('|')

/**
 * Returns the routines, tables and views by whose names a statement may run one of these, through others too.
 * Undefined when that could not be read.
 */
async function namesThatLeadTo(
  routines: readonly Routine[],
  ask: Ask,
  isReached: typeof comesFirst = () => true,
  find = (names: readonly string[]) => routinesThatName(names, ask),
): Promise<string[] | undefined> {
  const found = new Set<string>()
  let added = routines.map(({ name }) => name)
  while (added.length > 0) {
    for (const name of added) found.add(name)
    const callers = await find(added)
    if (!callers) return undefined
    const calls = (called: string, body: string) =>
      namesWord(called, body) && isReached(body.indexOf(called), body)
    const isCaller = ({ name, body }: Routine) =>
      !found.has(name) && added.some((called) => calls(called, body))
    added = [...new Set(callers.filter(isCaller).map(({ name }) => name))]
  }
  return [...found]
}

/**
 * Whether a DROP … IF EXISTS finds no other table of that name. Many scripts begin with one before they make their
 * temporary table.
 */
async function dropsNothing(request: SentRequest, ask: Ask): Promise<boolean> {
  const sql = request.kind === 'query' ? request.sql : ''
  const [, name] = DROPS_ONE.exec(sql) ?? []
  if (name === undefined) return false
  return ask(`SELECT 1 FROM ${name} LIMIT 0`).then(
    () => false,
    (error: unknown) => {
      if (isLostConnection(error)) throw error
      const { code, errno } = errorInfoOf(error) ?? {}
      return code === '42P01' || errno === 1146 // no such table
    },
  )
}

const DROPS_ONE = /^\s*drop\s+table\s+if\s+exists\s+([\w$."`]+)\s*(?:;\s*)?$/i

/** Returns which of these expressions have no value in the session. */
async function withoutValue(expressions: readonly string[], ask: Ask): Promise<string[]> {
  if (expressions.length === 0) return []
  const answer = await ask(`SELECT ${expressions.join(', ')}`).catch((error: unknown) => {
    if (!isServerAnswer(errorInfoOf(error))) throw error
    return undefined // the server knows no such function, or will refuse the statement itself
  })
  if (!answer) return []
  const [values = []] = answer
  const empty = expressions.filter((expression, index) => {
    const value = values[index] ?? null
    return value === null || (!isVariable(expression) && Number(value) === 0)
  })
  // Other variables never had a value: nothing but a trigger or a function could have set them.
  const routines = await routinesThatName(empty.filter(isVariable).map(variableName), ask)
  const isSetByRoutine = (value: string) =>
    !routines || routines.some(({ body }) => body.includes(variableName(value)))
  return empty
    .filter((value) => !isVariable(value) || isSetByRoutine(value))
    .map((value) => (isVariable(value) ? value : value.toUpperCase()))
}

function isVariable(expression: string): boolean {
  return /^@[^@]/.test(expression)
}

interface Routine {
  /** What a statement names to run it: for a trigger, its table. */
  readonly name: string
  readonly body: string
}

/** Undefined when the server did not say. */
async function routinesThatName(
  names: readonly string[],
  ask: Ask,
): Promise<Routine[] | undefined> {
  if (names.length === 0) return []
  const find = (table: string, name: string, body: string) => {
    const schema = table === 'views' ? 'table' : table.slice(0, -1)
    const named = names.map((_, index) => `LOCATE($${index + 1}, LOWER(${body})) > 0`).join(' OR ')
    return (
      `SELECT ${name}, ${body} FROM information_schema.${table} ` +
      `WHERE ${schema}_schema = DATABASE() AND (${named})`
    )
  }
  const sql = [
    find('triggers', 'event_object_table', 'action_statement'),
    find('routines', 'routine_name', 'routine_definition'),
    find('views', 'table_name', 'view_definition'), // an INSERT into one fires the triggers of its table
  ].join(' UNION ALL ')
  const rows = await askAgain(sql, names, ask)
  return rows?.map(([name, body]) => {
    return { name: String(name).toLowerCase(), body: String(body).toLowerCase() }
  })
}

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
      if (!isServerAnswer(info)) throw error
      if (KNOWS_NO_SUCH.has(info?.errno ?? 0)) return []
      logger.warn('[ketrel] the server did not say what its routines use', error)
    }
  }
  return undefined
}

const MOST_TRIES = 3
// Old servers, and those that only speak like MySQL, have no such tables or columns.
const KNOWS_NO_SUCH = new Set([1054, 1064, 1109, 1146])
