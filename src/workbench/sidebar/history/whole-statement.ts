import type { HistoryEntry } from '../../../shared/history/query-history'
import { ipc } from '../../base/ipc'

/** Returns the whole SQL of a history entry. Lists hold only the beginning of a long statement. */
export async function wholeStatement({ id, sql, isCut }: HistoryEntry): Promise<string> {
  if (!isCut) return sql
  const whole = await ipc.history.text(id)
  if (whole === null) throw new Error('This statement is no longer in the history.')
  return whole
}
