import type { Row } from '../../../shared/results/query-result'
import { ipc } from '../../base/ipc'

/** On the user's own session, where uncommitted changes show, and outside their history. */
export async function run(sql: string, params: unknown[] = []): Promise<readonly Row[]> {
  return (await ipc.query.run(sql, params, { internal: true })).rows
}

export function cellText(cell: unknown): string {
  return cell === null || cell === undefined ? '' : String(cell)
}
