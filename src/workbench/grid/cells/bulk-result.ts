// Writes the sentence that reports a change of many cells.

import { plural } from '../../../shared/plural'

/** Why a cell was not changed. */
export type CellRefusal = 'deleted' | 'missing' | 'masked' | 'set-by-server'

export interface BulkResult {
  readonly verb: string
  readonly staged: number
  readonly unchanged: number
  readonly skipped: number
  readonly refusals: ReadonlySet<CellRefusal> // of the skipped cells
  readonly loadedNote?: string | undefined
}

export function describeBulkResult({
  verb,
  staged,
  unchanged,
  skipped,
  refusals,
  loadedNote,
}: BulkResult): string {
  const count = (value: number) => value.toLocaleString('en-US')
  const parts =
    staged > 0
      ? [`${verb}: ${count(staged)} ${plural(staged, 'cell')} staged`]
      : [
          unchanged > 0
            ? 'Nothing to change — the cells already hold that value'
            : 'Nothing was staged',
        ]
  if (staged > 0 && unchanged > 0) parts.push(`${count(unchanged)} already matched`)
  if (skipped > 0) parts.push(`${count(skipped)} skipped (${reasonsFor(refusals)})`)
  return `${parts.join(' · ')}.${loadedNote ? ` ${loadedNote}` : ''}`
}

function reasonsFor(refusals: ReadonlySet<CellRefusal>): string {
  const reasons: string[] = []
  if (refusals.has('masked')) reasons.push('masked cells')
  if (refusals.has('set-by-server')) reasons.push('columns that the server sets')
  if (refusals.has('deleted') || refusals.has('missing')) {
    reasons.push('rows marked for deletion or not loaded')
  }
  return reasons.join(', ')
}

/** Says that only the loaded rows were changed. Undefined when all rows are loaded, or their number is unknown. */
export function loadedRowsNote(
  loaded: number,
  total: number | null | undefined,
): string | undefined {
  if (total === null || total === undefined || total <= loaded) return undefined
  const [some, all] = [loaded, total].map((value) => value.toLocaleString('en-US'))
  return `Only the ${some} loaded rows were changed — the table has ${all}.`
}
