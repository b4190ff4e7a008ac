import type { Row } from '../../shared/results/query-result'
import { ipc } from './ipc'

/** Runs a query on the user's own session, where uncommitted changes show, but keeps it out of the history. */
export async function run(sql: string, params: unknown[] = []): Promise<readonly Row[]> {
  return (await ipc.query.run(sql, params, { internal: true, isRead: true })).rows
}

/**
 * The same for texts that go into a script. Names in them have their schema, since another search path may
 * hold where the script runs.
 */
export async function runForScript(sql: string, params: unknown[] = []): Promise<readonly Row[]> {
  const options = { internal: true, isRead: true, fullNames: true }
  return (await ipc.query.run(sql, params, options)).rows
}

export function catalogText(cell: unknown): string {
  return cell === null || cell === undefined ? '' : String(cell)
}
