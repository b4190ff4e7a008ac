// Is an action that the assistant proposes valid? Asked before a card shows it, and again by the page before it
// shows or runs one, so that neither process relies on the other. A refusal is a line that the model can act on.

import { z } from 'zod'
import { isRecord } from '../is-record'
import { splitSqlStatements } from '../sql/split-statements'
import { AgentActionName } from './agent-actions'
import { checkMemoryText } from './check-memory-text'
import { modelReadRefusal } from './model-read-refusal'
import { isAgentReadSql } from './is-agent-read-sql'

/** The view that a `show_table` asks for. The page checks it, since it knows the table's columns. */
export interface RawTableView {
  readonly columns?: unknown
  readonly sort?: unknown
  readonly filters?: unknown
  readonly limit?: unknown
}

/**
 * What the schemas below produce. The switch in normalizeAction narrows on `name`, so a new member
 * needs a schema and a case there.
 */
export type AgentAction =
  | {
      readonly name: 'show_table'
      readonly schema: string
      readonly table: string
      readonly rawView: RawTableView
    }
  | { readonly name: 'run_query'; readonly sql: string; readonly title?: string }
  | { readonly name: 'propose_change'; readonly sql: string; readonly summary: string }
  | { readonly name: 'open_in_editor'; readonly sql: string }
  | { readonly name: 'remember'; readonly text: string }
  | { readonly name: 'forget'; readonly id: string; readonly text?: string | undefined }

export type NormalizedAction =
  | { readonly ok: true; readonly action: AgentAction }
  | { readonly ok: false; readonly error: string }

/** `engine` is that of the connection on which the action would run. */
export function normalizeAction(
  name: string,
  args: unknown,
  engine?: string | null,
): NormalizedAction {
  // The name is checked first, since it picks the schema for the arguments.
  const known = AgentActionName.safeParse(name)
  if (!known.success) return refused(`unknown action ${name}`)
  // Arguments that are no record count as none, so the model reads which field is required instead
  // of a complaint about the type of the whole.
  const sent = isRecord(args) ? args : {}
  const parsed = schemas[known.data].safeParse(sent)
  if (!parsed.success) return refused(firstIssue(parsed.error, sent))
  const action = parsed.data
  switch (action.name) {
    // Statements are counted before they are judged, so that a batch is told to split up and not
    // that it is of the wrong kind. The check for hidden values comes last and applies to reads
    // alone.
    case 'run_query': {
      const problem = notOneStatement(action.sql, engine)
      if (problem !== undefined) return refused(problem)
      if (!isAgentReadSql(action.sql, engine)) return refused(NOT_A_READ)
      return unlessHidden(action, action.sql, engine)
    }
    case 'propose_change': {
      const problem = notOneStatement(action.sql, engine)
      if (problem !== undefined) return refused(problem)
      // The reverse of run_query: here a read is the mistake, and the refusal names the action to
      // use instead.
      return isAgentReadSql(action.sql, engine) ? refused(ONLY_A_READ) : { ok: true, action }
    }
    case 'remember': {
      const note = checkMemoryText(action.text)
      // The text that goes on is the one checkMemoryText returns, not the one that was sent. Its
      // refusal already has the right shape and passes through.
      return note.ok ? { ok: true, action: { ...action, text: note.text } } : note
    }
    case 'show_table':
      // No statement exists here, but the refusal looks for names, so the qualified name is
      // enough: schema `mysql` and table `user` give `mysql.user`, which is on the list for MySQL.
      return unlessHidden(action, `${action.schema}.${action.table}`, engine)
    // Neither is counted nor searched for hidden values, so open_in_editor takes several
    // statements at once and can serve as the way out that the refusals offer.
    case 'open_in_editor':
    case 'forget':
      return { ok: true, action }
  }
}

const NOT_A_READ =
  'run_query is for read-only queries (SELECT, WITH, EXPLAIN, SHOW, VALUES, TABLE) that change nothing. ' +
  'Use propose_change for a statement that changes data or schema.'
const ONLY_A_READ =
  'This statement only reads data. Use run_query to run it, or open_in_editor to put it in an editor.'

const MAX_SQL_CHARS = 20_000
const ident = z.string().trim().min(1).max(200)
/**
 * Trimming runs before both bounds: blank SQL is empty, and spaces around a statement do not count
 * towards the 20,000.
 */
const sql = z
  .string()
  .trim()
  .min(1, 'sql is empty')
  .max(MAX_SQL_CHARS, `sql is longer than ${MAX_SQL_CHARS} characters`)
/**
 * Accepts whatever is sent, so a malformed sort or limit is not refused here but travels on in
 * `rawView`.
 */
const anything = z.unknown().optional()

/**
 * Zod drops keys that an object does not list, and each transform adds the `name` on which the
 * switch relies. A title or summary is measured before it is trimmed, so its outer spaces count. A
 * title that is blank after trimming is left out altogether.
 */
const schemas: Record<AgentActionName, z.ZodType<AgentAction>> = {
  show_table: z
    .object({
      schema: ident,
      table: ident,
      columns: anything,
      sort: anything,
      filters: anything,
      limit: anything,
    })
    .transform(({ schema, table, ...rawView }) => ({ name: 'show_table', schema, table, rawView })),
  run_query: z
    .object({ sql, title: z.string().max(200).trim().optional() })
    .transform(({ sql, title }) => ({ name: 'run_query', sql, ...(title && { title }) })),
  propose_change: z
    .object({ sql, summary: z.string().max(1000).trim().default('') })
    .transform((args) => ({ name: 'propose_change', ...args })),
  open_in_editor: z.object({ sql }).transform((args) => ({ name: 'open_in_editor', ...args })),
  remember: z
    .object({ text: z.string().max(5000) })
    .transform((args) => ({ name: 'remember', ...args })),
  forget: z
    .object({ id: ident, text: z.string().max(1000).optional() }) // the application fills in the text
    .transform((args) => ({ name: 'forget', ...args })),
}

function firstIssue({ issues }: z.ZodError, sent: Record<string, unknown>): string {
  const [issue] = issues
  if (!issue) return 'invalid arguments'
  const field = issue.path.join('.')
  // Zod would report a missing field as a wrong type, so the sent value is looked up: `{}` gives
  // "sql is required", while a blank one gives "sql: sql is empty". A null was sent, so it keeps
  // Zod's message.
  return sent[field] === undefined ? `${field} is required` : `${field}: ${issue.message}`
}

function notOneStatement(sql: string, engine: string | null | undefined): string | undefined {
  // The engine decides what separates statements. A closing semicolon adds none, and a text of
  // comments alone gives 0 although it passed the schema.
  const count = splitSqlStatements(sql, engine).length
  if (count === 1) return undefined
  if (count === 0) return 'sql is empty'
  return `send exactly one statement per call (found ${count}); make one call per statement`
}

/** Refuses SQL that reads hidden values, since the rows of an approved action go to the model too. */
function unlessHidden(
  action: AgentAction,
  sql: string,
  engine: string | null | undefined,
): NormalizedAction {
  const reason = modelReadRefusal(sql, engine)
  if (reason === undefined) return { ok: true, action }
  // The reason is a full sentence, so this one can follow it directly.
  return refused(`${reason} With open_in_editor the user can look for themselves.`)
}

function refused(error: string): NormalizedAction {
  return { ok: false, error }
}
