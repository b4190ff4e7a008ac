// May a statement run in a session that took the place of a lost one? Not as long as it uses something that the user
// had set in the one before: it would store NULL, or change another table of the same name.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { errorInfoOf } from '../../shared/errors/error-info'
import { errorText } from '../../shared/errors/error-text'
import { isServerAnswer } from '../../shared/errors/server-answer'
import { callWithVariables } from '../../shared/sql/session-values'
import { isReplaySafeSql } from '../connections/replay-safe-sql'
import type { SentRequest } from './database-session'
import { noteHiddenUses } from './note-hidden-uses'
import { inBody, routinesThatName, spellingsOf, type Ask } from './routine-texts'
import { variableName } from './routes'
import type { SessionSettings } from './session-settings'
import { asHandedOver } from './texts-handed-over'
import { isLostConnection } from './worker-failure'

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
  const { engine } = settings
  if (settings.needsRoutinesFor(request)) {
    const lacking = settings.lasting.filter(({ isLacking }) => isLacking)
    await noteHiddenUses(settings, lacking, new Map(), engine, ask)
  }
  const isOfMysql = settings.isSuccessor && engine === 'mysql'
  const given = isOfMysql ? await givenByCall(request, ask) : []
  const made = isOfMysql ? await textsMadeBy(request, settings.lacksTables, ask) : []
  const { named, unnamed, unsure } = settings.lackingFor(request, given, made)
  const lacking = [...named, ...(await withoutValue(unsure, ask))]
  if (lacking.length > 0 && !(await dropsNothing(request, engine, ask))) {
    const others = unnamed.filter((words) => !lacking.includes(words)) // which count as told now
    throw new SettingsLostError(
      `${LOST} what this statement uses of the one before: ${lacking.join('; ')}. So it was not run. ` +
        'Set that again first. To begin without it, disconnect and connect.' +
        (others.length > 0 ? ` It also lacks: ${others.join('; ')}.` : ''),
    )
  }
  if (unnamed.length > 0) {
    throw new SettingsLostError(
      `${LOST} what was set in the one before: ${unnamed.join('; ')}. This statement was not run. ` +
        'Run that again first, if you need it.',
    )
  }
}

/** Returns the variables of MySQL that a CALL names only for what the procedure gives back: CALL report(@total). */
async function givenByCall(request: SentRequest, ask: Ask): Promise<string[]> {
  const call = request.kind === 'query' ? callWithVariables(request.sql) : undefined
  if (!call) return []
  const { procedure, database, args } = call
  const outputs = await ask(
    `SELECT ordinal_position FROM information_schema.parameters
     WHERE specific_schema = COALESCE($1, DATABASE()) AND specific_name = $2 AND parameter_mode = 'OUT'`,
    [database ?? null, procedure],
  ).catch((error: unknown) => {
    if (isLostConnection(error)) throw error
    return [] // then each may be read
  })
  const places = new Set(outputs.map(([place]) => Number(place) - 1))
  const given = args.filter((_, place) => places.has(place)).map(variableName)
  const read = args.filter((_, place) => !places.has(place)).map(variableName)
  return given.filter((name) => !read.some((text) => text.includes(name)))
}

/**
 * Returns the texts that a statement of MySQL runs, or hands to a procedure that may run them. What is in a variable
 * only the server knows: PREPARE clear FROM @sql. `lacksTables`: whether such a procedure could find another table.
 */
async function textsMadeBy(
  request: SentRequest,
  lacksTables: boolean,
  ask: Ask,
): Promise<string[]> {
  const sql = request.kind === 'query' ? request.sql : ''
  const [begin, call] = RUNS_OR_CALLS.exec(sql) ?? []
  if (begin === undefined || (call && !lacksTables)) return []
  const rest = sql.slice(begin.length)
  const expressions = call ? rest.slice(0, rest.lastIndexOf(')')) : rest.replace(USING, '')
  if (!/\S/.test(expressions) || !isReplaySafeSql(`SELECT ${expressions}`, 'mysql')) return []
  const [values = []] = await ask(`SELECT ${expressions}`).catch((error: unknown) => {
    if (isLostConnection(error)) throw error
    return [] // then the server refuses the statement too
  })
  const texts = values.filter((value) => typeof value === 'string')
  return call ? texts.map(asHandedOver) : texts
}

const RUNS_OR_CALLS = /^\s*(?:prepare\s+\S+\s+from\b|execute\s+immediate\b|(call)\s[^(]+\()/i
const USING = /\susing\s[^'"]*$/i

/**
 * Whether a DROP … IF EXISTS finds no other table of that name. Many scripts begin with one before they make their
 * temporary table.
 */
async function dropsNothing(
  request: SentRequest,
  engine: ConnectionEngine,
  ask: Ask,
): Promise<boolean> {
  const sql = request.kind === 'query' ? request.sql : ''
  const [, name] = DROPS_ONE.exec(sql) ?? []
  if (name === undefined) return false
  if (engine === 'duckdb') {
    // There a question that fails would break the user's transaction.
    const table = name.replace(/^.*\./, '').replace(/["`]/g, '')
    return (await ask(NAMED_IN_DUCKDB, [table])).length === 0
  }
  return ask(`SELECT 1 FROM ${name} LIMIT 0`).then(
    () => false,
    (error: unknown) => {
      if (isLostConnection(error)) throw error
      const { code, errno } = errorInfoOf(error) ?? {}
      if (code === '42P01' || errno === 1146) return true // no such table
      return isServerAnswer({ code }) && NO_SUCH_TABLE.test(errorText(error))
    },
  )
}

const NAMED_IN_DUCKDB = `SELECT 1 FROM (SELECT table_name AS name FROM duckdb_tables()
  UNION ALL SELECT view_name FROM duckdb_views() UNION ALL SELECT sequence_name FROM duckdb_sequences())
  WHERE lower(name) = lower($1)`
const NO_SUCH_TABLE = /^no such table:/ // SQLite
const DROPS_ONE = /^\s*drop\s+(?:table|view|sequence)\s+if\s+exists\s+([\w$."`]+)\s*(?:;\s*)?$/i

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
  const variables = empty.filter(isVariable).flatMap((value) => spellingsOf(variableName(value)))
  const routines = await routinesThatName(variables, 'mysql', ask)
  const isSetByRoutine = (value: string) =>
    !routines || routines.some(({ body }) => body.includes(inBody(variableName(value))))
  return empty
    .filter((value) => !isVariable(value) || isSetByRoutine(value))
    .map((value) => (isVariable(value) ? value : value.toUpperCase()))
}

function isVariable(expression: string): boolean {
  return /^@[^@]/.test(expression)
}
