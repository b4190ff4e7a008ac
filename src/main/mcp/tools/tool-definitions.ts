// The tools as the model of an outside AI client reads about them. The words matter: nothing else tells it
// what to call first and what to expect.

import type { McpTool, ToolHints } from '../protocol/tool'

export const MCP_INSTRUCTIONS = [
  "Ketrel gives you the user's databases, but only those that they turned on for AI tools.",
  'Call list_connections first, get_schema before you write SQL, then run_query for read-only SELECTs.',
  'Values may be masked, and passwords and hosts can never be obtained, so never ask for them or guess them.',
  "Read get_memory first for the user's notes about a database, and call remember to propose a note.",
  'To change data call propose_change, which the user must approve in Ketrel and which can only target the ' +
    'connection that is open in Ketrel right now; say in `summary` what the change is for, and after the ' +
    'answer waiting_for_approval call check_proposal with the id until it is not waiting, never proposing ' +
    'the same change again meanwhile.',
].join(' ')

export type McpToolName =
  | 'list_connections'
  | 'get_schema'
  | 'run_query'
  | 'propose_change'
  | 'check_proposal'
  | 'get_memory'
  | 'remember'

const READS: ToolHints = {
  readOnlyHint: true,
  destructiveHint: false,
  idempotentHint: true,
  openWorldHint: false,
}
const WRITES: ToolHints = {
  readOnlyHint: false,
  destructiveHint: true,
  idempotentHint: false,
  openWorldHint: false,
}

const connection = text('A connection id or exact name from list_connections.')

export const MCP_TOOLS: readonly (McpTool & { readonly name: McpToolName })[] = [
  {
    name: 'list_connections',
    title: 'List connections',
    description:
      'The databases that the user allows AI tools to use: id, name, engine, access level (schema, read or ' +
      'propose), whether it is read-only, whether it is production, and whether it is open in Ketrel.',
    inputSchema: inputs({}),
    annotations: READS,
  },
  {
    name: 'get_schema',
    title: 'Get schema',
    description:
      'Tables, columns, types, primary and foreign keys. Narrow a large database by schema and table; with a ' +
      'table you get its indexes too. A table without a schema matches any schema.',
    inputSchema: inputs(
      {
        connection,
        schema: text('Only this schema, by its exact name.'),
        table: text('Only this table, by its exact name.'),
      },
      ['connection'],
    ),
    annotations: READS,
  },
  {
    name: 'run_query',
    title: 'Run a read-only query',
    description:
      'Runs ONE read-only statement (SELECT, WITH, EXPLAIN, SHOW, VALUES, TABLE) in a read-only session. ' +
      'Answers JSON with up to max_rows rows (default 200, at most 1,000) and a truncated flag. Sensitive ' +
      'columns are masked. A statement may take 30 seconds.',
    inputSchema: inputs(
      {
        connection,
        sql: text('One read-only statement.'),
        max_rows: { type: 'integer', minimum: 1, maximum: 1_000 },
      },
      ['connection', 'sql'],
    ),
    annotations: READS,
  },
  {
    name: 'propose_change',
    title: 'Propose a change',
    description:
      'Proposes ONE statement that changes data or schema. Nothing runs until the user approves it in Ketrel. ' +
      'Works only on the connection that is open in Ketrel. Waits up to 45 seconds for the user, then answers ' +
      'a proposal_id: pass it to check_proposal until the status is no longer waiting_for_approval. Without ' +
      'an answer a proposal expires after 10 minutes.',
    inputSchema: inputs(
      {
        connection,
        sql: text('One statement.'),
        summary: text('What the change is for, in one sentence that the user reads.'),
      },
      ['connection', 'sql', 'summary'],
    ),
    annotations: WRITES,
  },
  {
    name: 'check_proposal',
    title: 'Check a proposal',
    description:
      'Waits up to 45 seconds for the user, then answers waiting_for_approval, applied, declined, failed or ' +
      'expired. Keep calling it while the status is waiting_for_approval. An outcome stays available for an ' +
      'hour.',
    inputSchema: inputs({ proposal_id: text('From propose_change or remember.') }, ['proposal_id']),
    annotations: READS,
  },
  {
    name: 'get_memory',
    title: 'Get notes about a database',
    description:
      'The notes that the user and their assistants keep about this database, such as business rules and what ' +
      'columns mean. Read them before you write SQL.',
    inputSchema: inputs({ connection }, ['connection']),
    annotations: READS,
  },
  {
    name: 'remember',
    title: 'Remember a note',
    description:
      'Proposes a note about this database for later sessions. The user reviews it in Ketrel, and may edit it, ' +
      'before it is saved. Never passwords, keys, tokens or personal data. Answers like propose_change.',
    inputSchema: inputs({ connection, text: text('One short note of up to 500 characters.') }, [
      'connection',
      'text',
    ]),
    annotations: WRITES,
  },
]

function text(description: string) {
  return { type: 'string', description }
}

function inputs(properties: Record<string, object>, required: readonly string[] = []) {
  return { type: 'object', properties, required, additionalProperties: false }
}
