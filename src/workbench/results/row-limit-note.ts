import { MAX_RESULT_ROWS } from '../../shared/results/result-bounds'
import { useWorkbench } from '../store/use-workbench'

/** Why a SQL result ends after this many rows. */
export function rowLimitCap(rows: number): string {
  const { rowLimit } = useWorkbench.getState()
  if (rowLimit === null || rowLimit >= MAX_RESULT_ROWS) {
    const [kept, cap] = [rows.toLocaleString(), MAX_RESULT_ROWS.toLocaleString()]
    return `Stopped at ${kept} rows — a result holds at most ${cap} rows (or the result byte cap). An export has all.`
  }
  return `Stopped at the editor row limit (${rowLimit} rows).`
}
