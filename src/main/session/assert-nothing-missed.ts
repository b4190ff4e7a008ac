// May a statement run in a session that took the place of a lost one? Once the user has read what is gone, and only if
// it names none of that: it would store NULL, or change another table of the same name.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { errorInfoOf } from '../../shared/errors/error-info'
import { errorText } from '../../shared/errors/error-text'
import { isServerAnswer } from '../../shared/errors/server-answer'
import type { Row } from '../../shared/results/query-result'
import { isOwnPlace } from '../../shared/sql/held-in-session'
import type { SentRequest } from '../../shared/protocol/worker-request'
import { sessionChanges } from './session-changes'
import { changesData, type LostPossession, type SessionMemory } from './session-memory'
import { usersStatements } from './users-statements'

/** Thrown instead of running a statement. */
class SessionLostError extends Error {
  override readonly name = 'SessionLostError'
}

/** Runs a read of our own in the user's session. */
export type Ask = (sql: string, params?: unknown[]) => Promise<readonly Row[]>

export async function assertNothingMissed(
  memory: SessionMemory,
  request: SentRequest,
  ask: Ask,
): Promise<void> {
  const statements = usersStatements(request)
  if (!statements) return
  const { engine, lost, hasLostRoutines } = memory
  const missed = lost.filter((one) => statements.some((sql) => isMissedBy(sql, one, engine)))
  const answers = statements.flatMap((sql) => memory.lostAnswerIn(sql) ?? [])
  const named = [...missed.map(wordsOf), ...answers]
  const untold = memory.takeUntold()
  if (named.length > 0) {
    if (untold.length === 0 && (await dropsNothing(request, engine, ask))) return
    const advice = [
      ...(missed.length > 0 ? ['Make it anew first.'] : []),
      ...(answers.length > 0 ? [lookFirst(answers)] : []),
    ]
    throw new SessionLostError(
      `${REOPENED} Gone with it: ${listOf(named)}. This statement names that, so it was not run. ` +
        `${advice.join(' ')} To begin without it, disconnect and connect.`,
    )
  }
  if (untold.length > 0) {
    memory.hasLostRoutines = false
    const gone = [...untold.map(wordsOf), ...(hasLostRoutines ? ['what routines had set'] : [])]
    throw new SessionLostError(
      `${REOPENED} Gone with it: ${listOf(gone)}. This statement was not run. ` +
        'Running it again goes on without.',
    )
  }
  const isChange = () =>
    statements.length === 0 || statements.some((sql) => changesData(sql, engine))
  if (hasLostRoutines && isChange()) {
    memory.hasLostRoutines = false
    throw new SessionLostError(
      'The connection was opened anew; what routines had set in it is gone. Nothing was changed. ' +
        'Running it again goes on without.',
    )
  }
}

/** Whoever ran the earlier statement anew, only to get its answer again, would have its rows twice. */
function lookFirst(answers: readonly string[]): string {
  return `${listOf(answers)} is about an earlier statement, which may be saved: look whether its rows are there, and write the value itself.`
}

const REOPENED = 'The connection was lost and opened anew.'
const MOST_LISTED = 10

function listOf(words: readonly string[]): string {
  const rest = words.length - MOST_LISTED
  return words.slice(0, MOST_LISTED).join(', ') + (rest > 0 ? ` and ${rest} more` : '')
}

function wordsOf({ what, failure }: LostPossession): string {
  return failure === undefined ? what : `${what} (${failure})`
}

/** Whether a statement contains the name, unless it makes that anew or gives it up. */
function isMissedBy(
  sql: string,
  { what, name }: LostPossession,
  engine: ConnectionEngine,
): boolean {
  if (name === undefined || !contains(sql, name, engine)) return false
  const changes = sessionChanges({ kind: 'query', sql }, engine, false)
  return !changes.some((change) => change.what === what && !change.needsIt)
}

function contains(sql: string, name: string, engine: ConnectionEngine): boolean {
  const called = name.replace(/[^\w\u0080-\uffff]/g, '\\$&').replace(/^\\@/, '$&["\'`]?')
  return [...sql.matchAll(new RegExp(`${called}(?!${LETTER})`, 'gi'))].some(({ index }) => {
    const before = BEFORE.exec(sql.slice(Math.max(0, index - LONGEST_PLACE), index))
    const [, place] = before ?? []
    // MySQL finds a temporary table also where the database is named, others only without a schema of its own.
    return before !== null && (!place || engine === 'mysql' || isOwnPlace(place, engine))
  })
}

const LONGEST_PLACE = 200
const LETTER = '[\\w$\\u0080-\\uffff]'
const BLANKS = '[ \\t\\r\\n]*'
const PART = `(?:"[^"]+"|\`[^\`]+\`|\\[[^[\\]]+\\]|${LETTER}+)`
const BEFORE = new RegExp(`(?<!${LETTER}|[.@])((?:${PART}${BLANKS}\\.${BLANKS})*)["'\`[]?$`)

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
      const { code, errno } = errorInfoOf(error) ?? {}
      if (code === '42P01' || errno === 1146) return true // no such table
      if (isServerAnswer({ code }) && NO_SUCH_TABLE.test(errorText(error))) return true
      throw error
    },
  )
}

const NAMED_IN_DUCKDB = `SELECT 1 FROM (SELECT table_name AS name FROM duckdb_tables()
  UNION ALL SELECT view_name FROM duckdb_views() UNION ALL SELECT sequence_name FROM duckdb_sequences())
  WHERE lower(name) = lower($1)`
const NO_SUCH_TABLE = /^no such table:/ // SQLite
const DROPS_ONE = /^\s*drop\s+(?:table|view|sequence)\s+if\s+exists\s+([\w$."`]+)\s*(?:;\s*)?$/i
