/*
 * Describes a run by its row count and duration. A null figure drops out together with its
 * separator, while zero rows are still told.
 */
import { counted } from '../../../shared/plural'
import type { HistoryEntry } from '../../../shared/history/query-history'
import { formatDuration } from '../../base/format-duration'

/** "1,286 rows · 24 ms", as far as it is known. */
export function outcomeOf({
  rowCount,
  durationMs,
}: Pick<HistoryEntry, 'rowCount' | 'durationMs'>): string {
  return [
    rowCount !== null && counted(rowCount, 'row'),
    durationMs !== null && formatDuration(durationMs),
  ]
    .filter(Boolean)
    .join(' · ')
}
