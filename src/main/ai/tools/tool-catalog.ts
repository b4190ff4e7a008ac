// The functions that a model is offered: what they do, in words for the model, and what they take. What is
// enforced lies elsewhere, since a model may send anything.

import { isSqlEngine } from '../../../shared/engines/engine-caps'

/** As chat-completion servers want it. */
export interface FunctionTool {
  readonly type: 'function'
  readonly function: {
    readonly name: string
    readonly description: string
    readonly parameters: Record<string, unknown>
  }
}

/** The reads that run without a question, where the connection lets rows leave. */
export function toolsForEngine(engine: string): readonly FunctionTool[] {
  if (isSqlEngine(engine)) return TOOLS_SQL
  return engine === 'redis' ? TOOLS_REDIS : TOOLS_OPENSEARCH
}

/** The names of a list, for dropping calls to a tool that was not offered. */
export function namesOf(tools: readonly FunctionTool[]): Set<string> {
  return new Set(tools.map((tool) => tool.function.name))
}

const text = (description: string) => ({ type: 'string', description })

const FILTER_PARAM = {
  type: 'object',
  properties: {
    column: text('Exact column name.'),
    op: text(
      'One of =, !=, >, <, >=, <=, LIKE, ILIKE, NOT LIKE, NOT ILIKE, IN, NOT IN, BETWEEN, IS NULL, IS NOT NULL.',
    ),
    value: text(
      'The value as text. IN and NOT IN take a comma-separated list: "a, b, c". BETWEEN takes "low, high". ' +
        'LIKE and ILIKE are wrapped in % for you. Empty for IS NULL and IS NOT NULL.',
    ),
  },
  required: ['column', 'op', 'value'],
}

/** Left out where nothing can be changed. */
export const PROPOSE_CHANGE = tool(
  'propose_change',
  'Propose ONE statement that changes data or schema (INSERT, UPDATE, DELETE, DDL). The user reviews it and ' +
    'decides; on Postgres it is previewed in a transaction first. Read-only SQL is rejected: use run_query for it.',
  {
    sql: text('Exactly one statement.'),
    summary: text('One sentence: what it does, and to how many rows.'),
  },
  ['sql', 'summary'],
)

/** Each becomes a card that waits for the user. */
export const TOOLS_AGENT = [
  tool(
    'show_table',
    'Open one table in a grid tab, with a view that the user can review: columns, sort order, filters and page ' +
      'size. Parts that you leave out or set to null stay as they are. Changes no data.',
    {
      schema: text('Schema of the table.'),
      table: text('Exact table name.'),
      columns: {
        type: ['array', 'null'],
        items: { type: 'string' },
        description: 'The columns to show, in order, by their exact names. At least one.',
      },
      sort: {
        type: ['array', 'null'],
        items: {
          type: 'object',
          properties: {
            column: text('Exact column name.'),
            direction: { type: 'string', enum: ['asc', 'desc'] },
          },
          required: ['column', 'direction'],
        },
        description: 'Sort order, the most important column first.',
      },
      filters: {
        type: ['array', 'null'],
        items: FILTER_PARAM,
        description: 'Filters, combined with AND.',
      },
      limit: { type: ['integer', 'null'], description: 'Rows per page, 1 to 1000.' },
    },
    ['schema', 'table'],
  ),
  tool(
    'run_query',
    'Run ONE read-only query (SELECT, WITH, EXPLAIN, SHOW, VALUES, TABLE) in a new editor tab, so that the user ' +
      'sees the result. The user approves it first. Writes are rejected: use propose_change for them.',
    { sql: text('Exactly one read-only statement.'), title: text('Short tab title.') },
    ['sql'],
  ),
  PROPOSE_CHANGE,
  tool(
    'open_in_editor',
    'Put SQL into a new editor tab without running it.',
    { sql: text('The SQL text.') },
    ['sql'],
  ),
]

export const TOOLS_MEMORY = [
  tool(
    'remember',
    'Propose ONE short note to keep about this database: a business rule that the user stated or corrected, or ' +
      'what a table or column means. The user can edit it before approving. Never row values, personal data, ' +
      'passwords or keys. At most one per reply.',
    { text: text('One short sentence, at most 500 characters.') },
    ['text'],
  ),
  tool(
    'forget',
    'Propose removing a note that is wrong or out of date. The user approves it first.',
    { id: text('The id from the list of notes, for example "m:a1b2c3".') },
    ['id'],
  ),
]

const TOOLS_SQL = [
  tool(
    'query_database',
    'Run a read-only SQL query on the connected database (Postgres, or whatever engine you were told) and get up ' +
      'to 50 rows as JSON. Only SELECT, EXPLAIN, SHOW, WITH, VALUES and TABLE; writes are rejected. Use it for ' +
      'samples and counts, and to check an assumption before you answer.',
    { sql: text('A read-only SQL statement.') },
    ['sql'],
  ),
]

const TOOLS_REDIS = [
  tool(
    'redis_command',
    'Run a read-only Redis command and get the reply as JSON. Allowed: GET, MGET, EXISTS, TYPE, TTL, PTTL, OBJECT, ' +
      'STRLEN, HGET, HGETALL, HKEYS, HLEN, HMGET, LRANGE, LLEN, SMEMBERS, SCARD, ZRANGE, ZSCORE, ZCARD, XLEN, ' +
      'XRANGE, XREVRANGE, INFO, DBSIZE, SCAN (use it to list keys), MEMORY USAGE, CLIENT LIST, SLOWLOG GET. ' +
      'Anything else is rejected.',
    {
      parts: {
        type: 'array',
        items: { type: 'string' },
        description: 'The command, split into words, for example ["GET", "myKey"].',
      },
    },
    ['parts'],
  ),
]

const TOOLS_OPENSEARCH = [
  tool(
    'os_search',
    'Search one index with the query DSL and get the first 50 hits and the total count. Read-only.',
    {
      index: text('Name of the index.'),
      body: text('The request body as a JSON text. It must have a "query" clause.'),
    },
    ['index', 'body'],
  ),
  tool(
    'os_sql',
    'Run a SELECT through the SQL plugin (/_plugins/_sql) and get the rows. Read-only.',
    { query: text('A SELECT statement.') },
    ['query'],
  ),
]

function tool(
  name: string,
  description: string,
  properties: Record<string, unknown>,
  required: readonly string[],
): FunctionTool {
  const parameters = { type: 'object', properties, required }
  return { type: 'function', function: { name, description, parameters } }
}
