// The sentence that ends a change of many cells.

import { plural } from '../../../shared/plural'

export interface BulkResult {
  readonly verb: string
  readonly staged: number
  readonly unchanged: number
  readonly skipped: number
  readonly loadedNote?: string | undefined
}

export function describeBulkResult({
  verb,
  staged,
  unchanged,
  skipped,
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
  if (skipped > 0) parts.push(`${count(skipped)} skipped (rows marked for deletion or not loaded)`)
  return `${parts.join(' · ')}.${loadedNote ? ` ${loadedNote}` : ''}`
}

/** Undefined when the grid holds the whole table, or nobody knows how long it is. */
export function loadedRowsNote(
  loaded: number,
  total: number | null | undefined,
): string | undefined {
  if (total === null || total === undefined || total <= loaded) return undefined
  const [some, all] = [loaded, total].map((value) => value.toLocaleString('en-US'))
  return `Only the ${some} loaded rows were changed — the table has ${all}.`
}
