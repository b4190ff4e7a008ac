// May a statement run in a session that took the place of a lost one? Not as long as it uses something that the user
// had set in the one before: it would store NULL, or change another table of the same name.

import { errorInfoOf } from '../../shared/errors/error-info'
import type { Row } from '../../shared/results/query-result'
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
 * variables that they may have changed after the user had set them.
 */
export async function noteHiddenUses(
  settings: SessionSettings,
  before: readonly SessionSetting[],
  ask: Ask,
): Promise<void> {
  const variables = before.filter(({ name }) => name.startsWith('@'))
  const names = variables.map(({ name }) => name)
  const routines = await routinesThatName(names, ask)
  for (const setting of variables) {
    const { name, isRepeatable, isLacking, mayHaveChanged } = setting
    const uses = routines.filter(({ body }) => body.includes(name))
    const changes = uses.some(({ body }) => {
      const [, ...after] = body.split(name)
      return after.some((text) => /^[`"']?\s*:?=/.test(text)) || /\binto\s[^;]*@/.test(body)
    })
    const isRestored = isRepeatable && !isLacking && !(mayHaveChanged && changes)
    if (uses.length === 0 || isRestored) continue
    const usedBy = await namesThatLeadTo(uses, ask)
    settings.noteLacking({ ...setting, usedBy })
  }
}

/** Notes the functions of PostgreSQL that have left settings, temporary tables or locks in the session before. */
export async function noteHiddenSettings(
  settings: SessionSettings,
  { calls }: SessionSettings,
  ask: Ask,
): Promise<void> {
  if (calls.size === 0) return
  const sql = `SELECT DISTINCT lower(proname) FROM pg_catalog.pg_proc
    WHERE pronamespace <> 11 AND lower(proname) = ANY (string_to_array($1, ' ')) AND prosrc ~* $2`
  for (const [name] of await askAgain(sql, [[...calls.keys()].join(' '), KEEPS_IN_SESSION], ask)) {
    const request = calls.get(String(name))
    if (request) settings.noteLackingCall(String(name), request)
  }
}

const KEEPS_IN_SESSION = [
  String.raw`\mset_config\s*\([^;]*\mfalse\s*\)`,
  String.raw`\mcreate\s+((local|global)\s+)?temp(orary)?\s+(table|view)(?![^;]*\mon\s+commit\s+drop)`,
  String.raw`\mpg_(try_)?advisory_lock`,
].join('|')

/** Returns the routines, tables and views by whose names a statement may run one of these, through others too. */
async function namesThatLeadTo(routines: readonly Routine[], ask: Ask): Promise<string[]> {
  const found = new Set<string>()
  let added = routines.map(({ name }) => name)
  while (added.length > 0) {
    for (const name of added) found.add(name)
    const callers = await routinesThatName(added, ask)
    const isCaller = ({ name, body }: Routine) =>
      !found.has(name) && added.some((called) => namesWord(called, body))
    added = callers.filter(isCaller).map(({ name }) => name)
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
    if (isLostConnection(error)) throw error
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
    routines.some(({ body }) => body.includes(variableName(value)))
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

async function routinesThatName(names: readonly string[], ask: Ask): Promise<Routine[]> {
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
  return rows.map(([name, body]) => {
    return { name: String(name).toLowerCase(), body: String(body).toLowerCase() }
  })
}

/** Somebody who changes tables at the same moment can make the server refuse such a question. */
async function askAgain(sql: string, params: readonly string[], ask: Ask): Promise<readonly Row[]> {
  for (let left = MOST_TRIES; left > 0; left--) {
    try {
      return await ask(sql, [...params])
    } catch (error) {
      if (isLostConnection(error)) throw error
    }
  }
  return [] // old servers, and those that only speak like MySQL, may know no such tables
}

const MOST_TRIES = 3
