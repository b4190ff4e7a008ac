// What a statement did, in few words: for the tabs of a script's results, the messages and the page that a
// command without rows leaves. Servers report little more than a tag such as INSERT, so the name of a
// created or dropped object comes from the SQL text.

import { counted, plural } from '../../shared/plural'
import { countsRows, knownRowCount } from '../../shared/results/known-row-count'
import type { QueryResult } from '../../shared/results/query-result'
import { formatDuration } from '../base/format-duration'

/** "CREATE VIEW", "UPDATE". */
export function commandTitle(command: string | undefined, sql?: string): string {
  const tag = tagOf(command)
  const head = stripLeadingComments(sql ?? '')
    .slice(0, HEAD_CHARS)
    .replace(/\s+/g, ' ')
    .toUpperCase()
  const verb = /^[^ ]*/.exec(head)![0]
  if (!DDL_VERBS.has(verb) || (tag && tag !== verb)) return tag || 'OK'
  const rest = head.slice(verb.length).trimStart()
  const kind = OBJECT_KINDS.find((name) => rest === name || rest.startsWith(`${name} `))
  return kind ? `${verb} ${kind.replace('OR REPLACE ', '')}` : verb
}

/** "3 rows affected". */
export function commandDetail(
  command: string | undefined,
  rowCount: number,
  engine?: string,
  sql = '',
): string {
  const tag = tagOf(command)
  // PostgreSQL answers a COMMIT so when an earlier statement had failed.
  if (tag === 'ROLLBACK' && /^(?:commit|end)\b/i.test(stripLeadingComments(sql))) {
    return 'Nothing was saved, because the transaction had failed'
  }
  if (!countsRows(command, engine)) return 'Query executed successfully'
  const rows = `${rowCount.toLocaleString()} ${plural(rowCount, 'row')}`
  if (tag === 'SELECT' || tag === 'FETCH') return rows
  // ClickHouse counts what its materialized views have written with the rows of the table.
  return engine === 'clickhouse'
    ? `${rows} written, materialized views included`
    : `${rows} affected`
}

/** "INSERT 1,204". */
export function commandBadge(
  { command, rowCount, sql }: Pick<QueryResult, 'command' | 'rowCount' | 'sql'>,
  engine?: string,
): string {
  return countsRows(command, engine)
    ? `${tagOf(command)} ${rowCount.toLocaleString()}`
    : commandTitle(command, sql)
}

export function summarizeResult(result: QueryResult, engine?: string): string {
  const rowCount = knownRowCount(result, engine)
  const rows = rowCount === undefined ? [] : [counted(rowCount, 'row')]
  return [result.command ?? 'OK', ...rows, formatDuration(result.durationMs)].join(' · ')
}

export function stripLeadingComments(sql: string): string {
  return sql.replace(/^(?:\s+|--[^\n]*(?:\n|$)|\/\*[^]*?(?:\*\/|$))+/, '')
}

function tagOf(command = ''): string {
  return command.trim().toUpperCase()
}

const HEAD_CHARS = 200 // more than any verb and kind need, of a text that may be a whole dump

const DDL_VERBS = new Set(['CREATE', 'ALTER', 'DROP'])

// Longer kinds come before the words that they begin with.
const OBJECT_KINDS = [
  'OR REPLACE FUNCTION',
  'OR REPLACE PROCEDURE',
  'OR REPLACE VIEW',
  'OR REPLACE TRIGGER',
  'OR REPLACE RULE',
  'UNIQUE INDEX',
  'MATERIALIZED VIEW',
  'FOREIGN TABLE',
  'EVENT TRIGGER',
  'TEMPORARY TABLE',
  'TEMP TABLE',
  'UNLOGGED TABLE',
  'TABLE',
  'VIEW',
  'INDEX',
  'FUNCTION',
  'PROCEDURE',
  'TRIGGER',
  'SEQUENCE',
  'SCHEMA',
  'TYPE',
  'DOMAIN',
  'EXTENSION',
  'ROLE',
  'USER',
  'DATABASE',
  'POLICY',
  'RULE',
  'AGGREGATE',
  'COLLATION',
  'PUBLICATION',
  'SUBSCRIPTION',
]
