// Lets the user's session look up plain names in another schema first. Choosing a schema alone does not: an open tab
// would change other tables than it was written for.

import { doubleQuoted } from '../../../shared/sql/double-quoted'
import { ipc } from '../../base/ipc'
import type { SessionGet } from '../session/session'
import { sendForTab } from './primary-requests'

/** Rejects with the reason when SQL goes on running where it did. */
export async function runSqlIn(get: SessionGet, schema: string): Promise<void> {
  const { searchPath, tabs, txnState } = get()
  if (tabs.some(({ kind, queryRunState }) => kind === 'sql' && queryRunState === 'running')) {
    throw new Error('A query is running, and its next statement would run elsewhere. Wait for it.')
  }
  if (txnState === 'error') {
    throw new Error('The transaction has failed, and takes nothing more. Roll it back first.')
  }
  const sql = searchPathSql(schema, searchPath?.setting ?? '')
  await sendForTab(get, 'search-path', () => ipc.query.run(sql, undefined, { internal: true }))
}

/** `setting`: the path until now, as the server writes it. */
export function searchPathSql(schema: string, setting: string): string {
  const first = doubleQuoted(schema)
  const names = setting.match(/"(?:[^"]|"")*"|[^\s,"]+/g) ?? []
  const rest = names
    .map((name) => (name.startsWith('"') ? name : doubleQuoted(name.toLowerCase())))
    .filter((name) => name !== first && name !== '""')
  return `SET search_path TO ${[first, ...rest].join(', ')}`
}
