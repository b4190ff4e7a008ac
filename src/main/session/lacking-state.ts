// May a statement run in a session that took the place of a lost one? Not as long as it uses something that the user
// had set in the one before: it would store NULL, or change another table of the same name.

import { errorInfoOf } from '../../shared/errors/error-info'
import type { Row } from '../../shared/results/query-result'
import type { SentRequest } from './database-session'
import { variableName, type SessionSetting, type SessionSettings } from './session-settings'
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
 * Notes the variables of MySQL that triggers and functions read, which then matters to every statement, and those that
 * they may have changed after the user had set them.
 */
export async function noteHiddenUses(
  settings: SessionSettings,
  before: readonly SessionSetting[],
  ask: Ask,
): Promise<void> {
  const variables = before.filter(({ name }) => name.startsWith('@'))
  const names = variables.map(({ name }) => name)
  const bodies = await bodiesThatName(names, ask)
  for (const setting of variables) {
    const { name, isRepeatable, isLacking, mayHaveChanged } = setting
    const uses = bodies.filter((body) => body.includes(name))
    const changes = uses.some((body) => {
      const [, ...after] = body.split(name)
      return after.some((text) => /^[`"']?\s*:?=/.test(text)) || /\binto\s[^;]*@/.test(body)
    })
    const isRestored = isRepeatable && !isLacking && !(mayHaveChanged && changes)
    if (uses.length > 0 && !isRestored) settings.noteLacking(setting, true)
  }
}

/**
 * Whether a DROP … IF EXISTS finds no other table of that name. Many scripts begin with one before they make their
 * temporary table.
 */
async function dropsNothing(request: SentRequest, ask: Ask): Promise<boolean> {
  const sql = request.kind === 'query' ? request.sql : ''
  const [, name] = DROPS_ONE.exec(sql) ?? []
  if (name === undefined) return false
  return ask(`SELECT 1 FROM ${name} WHERE 1 = 0`).then(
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
  const bodies = await bodiesThatName(empty.filter(isVariable).map(variableName), ask)
  return empty
    .filter(
      (value) => !isVariable(value) || bodies.some((body) => body.includes(variableName(value))),
    )
    .map((value) => (isVariable(value) ? value : value.toUpperCase()))
}

function isVariable(expression: string): boolean {
  return /^@[^@]/.test(expression)
}

async function bodiesThatName(variables: readonly string[], ask: Ask): Promise<string[]> {
  if (variables.length === 0) return []
  const names = (column: string) =>
    variables.map((_, index) => `LOCATE($${index + 1}, LOWER(${column})) > 0`).join(' OR ')
  const sql =
    `SELECT action_statement FROM information_schema.triggers ` +
    `WHERE trigger_schema = DATABASE() AND (${names('action_statement')}) UNION ALL ` +
    `SELECT routine_definition FROM information_schema.routines ` +
    `WHERE routine_schema = DATABASE() AND (${names('routine_definition')})`
  const rows = await ask(sql, [...variables]).catch((error: unknown) => {
    if (isLostConnection(error)) throw error
    return [] // old servers, and those that only speak like MySQL, may know no such tables
  })
  return rows.map(([body]) => String(body).toLowerCase())
}
