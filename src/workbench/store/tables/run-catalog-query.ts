import type { Row } from '../../../shared/results/query-result'
import { ipc } from '../../base/ipc'

/** On the user's own session, where uncommitted changes show, and outside their history. */
export async function run(sql: string, params: unknown[] = []): Promise<readonly Row[]> {
  return (await ipc.query.run(sql, params, { internal: true, isRead: true })).rows
}

/** The same for what goes into a script, which may run where another search path holds. */
export async function runForScript(sql: string, params: unknown[] = []): Promise<readonly Row[]> {
  const options = { internal: true, isRead: true, fullNames: true }
  return (await ipc.query.run(sql, params, options)).rows
}

export function cellText(cell: unknown): string {
  return cell === null || cell === undefined ? '' : String(cell)
}
