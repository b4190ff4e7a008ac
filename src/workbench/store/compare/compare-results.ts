// Lays two results side by side: which rows were added, removed or changed, and in which columns. A long
// comparison works in slices, so that the page stays usable and the user can change their mind.

import { canonicalFromNumber } from './canonical-decimal'
import { cellToken, tokensEqual } from './cell-token'
import { duplicateNames, pairColumns, type ColumnPair } from './column-pairs'
import {
  CompareError,
  MAX_COMPARE_ROWS,
  type CompareDiff,
  type CompareOptions,
  type CompareRow,
  type CompareSource,
  type SourceRow,
} from './compare-records'

export interface CompareRun {
  /**
   * How many rows are handled before the next pause, 4,000 unless given.
   */
  readonly sliceRows?: number
  /** Awaited between two slices, so that the page can draw and take input. */
  readonly yieldFn?: () => Promise<void>
  /**
   * Asked only when a slice is full, so a run with fewer rows than a slice on both sides never
   * asks.
   */
  readonly isCancelled?: () => boolean
  readonly onProgress?: (done: number, total: number) => void
}

/**
 * Groups the rows of both sides by key, then walks the left groups and takes each one's partner
 * out of the right groups. What is left there has no partner and is added. Exactly 200,000 rows on
 * a side still pass; one more throws before any work is done.
 */
export async function compareResults(
  left: CompareSource,
  right: CompareSource,
  options: CompareOptions,
  run: CompareRun = {},
): Promise<CompareDiff> {
  if (Math.max(left.rows.length, right.rows.length) > MAX_COMPARE_ROWS) {
    const limit = MAX_COMPARE_ROWS.toLocaleString()
    const message = `Compare handles up to ${limit} rows per side. Narrow the query with a WHERE or LIMIT.`
    throw new CompareError('too-large', message)
  }
  const { pairs, keyCount, onlyLeft, onlyRight, ignored } = pairColumns(left, right, options)
  const hasKey = keyCount > 0
  // Key columns come first in `pairs`. Without a key all pairs form it, so that only rows alike in
  // every paired column share a group.
  const keyPairs = hasKey ? pairs.slice(0, keyCount) : pairs
  // Applies to the cells of matched rows, never to keys: with a tolerance of 0.5, the keys 1 and
  // 1.2 still belong to different rows.
  const tolerance = options.tolerance > 0 ? canonicalFromNumber(options.tolerance) : undefined
  const progress = progressOf(left.rows.length + right.rows.length, run)

  const groupRows = async ({ rows }: CompareSource, side: 'left' | 'right') => {
    const groups = new Map<string, number[]>()
    for (const [index, row] of rows.entries()) {
      const key = rowKey(row, keyPairs, side, options)
      const group = groups.get(key)
      if (group) group.push(index)
      else groups.set(key, [index])
      // Counts full slices only: 10,000 rows pause after 4,000 and 8,000, and the last 2,000 go
      // unreported.
      if ((index + 1) % progress.sliceRows === 0) await progress.advance(progress.sliceRows)
    }
    return groups
  }
  const rightGroups = await groupRows(right, 'right')
  const leftGroups = await groupRows(left, 'left')

  const rows: CompareRow[] = []
  // One count for each entry of `pairs`, in the same order as the `columns` of the result.
  const changedPerColumn = pairs.map(() => 0)
  const summary = { added: 0, removed: 0, changed: 0, unchanged: 0, duplicates: 0 }
  function add(row: CompareRow): void {
    rows.push(row)
    summary[row.kind === 'duplicate' ? 'duplicates' : row.kind]++
  }
  const addAlone = (kind: 'added' | 'removed', index: number) =>
    add({
      kind,
      li: kind === 'removed' ? index : -1,
      ri: kind === 'added' ? index : -1,
      changed: [],
    })

  function changedColumns(leftRow: SourceRow, rightRow: SourceRow): number[] {
    const changed: number[] = []
    for (const [place, { left, right, nature }] of pairs.entries()) {
      const [one, other] = [leftRow[left], rightRow[right]]
      // NaN is not equal to itself, so it goes on to the tokens.
      if (one === other) continue // true for most cells, and quicker than comparing tokens
      const tokens = [one, other].map((value) => cellToken(value, nature, options))
      if (!tokensEqual(tokens[0]!, tokens[1]!, tolerance)) changed.push(place)
    }
    return changed
  }

  let handled = 0
  for (const [key, lis] of leftGroups) {
    const ris = rightGroups.get(key) ?? []
    // Must go even when a group is matched in full, or the last loop would report its rows again
    // as added.
    rightGroups.delete(key)
    if (!hasKey) {
      // Equal rows pair off in order. Three on the left and one on the right give one unchanged
      // and two removed.
      const matched = Math.min(lis.length, ris.length)
      for (let place = 0; place < matched; place++) {
        add({ kind: 'unchanged', li: lis[place]!, ri: ris[place]!, changed: [] })
      }
      for (const index of lis.slice(matched)) addAlone('removed', index)
      for (const index of ris.slice(matched)) addAlone('added', index)
    } else if (lis.length > 1 || ris.length > 1) {
      // One repeat on either side is enough, since nothing tells which rows belong together. The
      // row carries all the indexes, and counts once in the summary however many rows it stands
      // for.
      add({ kind: 'duplicate', li: lis[0]!, ri: ris[0] ?? -1, changed: [], lis, ris })
    } else if (ris.length === 0) {
      addAlone('removed', lis[0]!)
    } else {
      const [li, ri] = [lis[0]!, ris[0]!]
      const changed = changedColumns(left.rows[li]!, right.rows[ri]!)
      for (const place of changed) changedPerColumn[place]!++
      add({ kind: changed.length > 0 ? 'changed' : 'unchanged', li, ri, changed })
    }
    // A group is never split, so this can pass the size of a slice. The real count is reported,
    // then starts again.
    handled += lis.length
    if (handled >= progress.sliceRows) {
      await progress.advance(handled)
      handled = 0
    }
  }
  for (const ris of rightGroups.values()) {
    // Without a key a repeated row is no conflict, so each copy counts as added.
    if (hasKey && ris.length > 1) {
      add({ kind: 'duplicate', li: -1, ri: ris[0]!, changed: [], lis: [], ris })
    } else for (const index of ris) addAlone('added', index)
  }
  progress.end()

  // These are the first `keyCount` places, so `keyIndexes` is simply 0, 1 and so on.
  const keyPlaces = pairs.slice(0, keyCount)
  return {
    columns: pairs.map(({ name }) => name),
    leftIndex: pairs.map(({ left }) => left),
    rightIndex: pairs.map(({ right }) => right),
    keys: keyPlaces.map(({ name }) => name),
    keyIndexes: keyPlaces.map((_pair, place) => place),
    pairedByPosition: duplicateNames(left.columns).map((name) => name.toLowerCase()),
    onlyLeft,
    onlyRight,
    ignored,
    summary,
    rows,
    changedPerColumn,
  }
}

/** Joins the tokens of a row's cells. Each has its length in front, or two different rows could have the same key. */
export function rowKey(
  row: SourceRow,
  pairs: readonly ColumnPair[],
  side: 'left' | 'right',
  options: CompareOptions,
): string {
  const parts: (string | number)[] = []
  for (const pair of pairs) {
    // Both sides use the nature of the pair, not of their own column, or equal values could get
    // different tokens.
    const token = cellToken(row[pair[side]], pair.nature, options)
    parts.push(token.length, token)
  }
  // The tokens "ab" and "c" give "2:ab:1:c", while "a" and "bc" give "1:a:2:bc".
  return parts.join(':') // a third of the time that adding text to text takes
}

function progressOf(
  total: number,
  { sliceRows = 4_000, yieldFn = nextTask, isCancelled, onProgress }: CompareRun,
) {
  let done = 0
  return {
    sliceRows,
    async advance(rows: number): Promise<void> {
      // Left rows count twice, once grouped and once matched, so this can pass the total. With
      // 8,000 rows on each side it reaches 24,000 of 16,000, hence the cap below.
      done += rows
      // Comes before the pause, so a cancel made during a pause takes effect one slice later.
      if (isCancelled?.()) throw new CompareError('cancelled', 'Comparison cancelled.')
      onProgress?.(Math.min(done, total), total)
      await yieldFn()
    },
    end: () => onProgress?.(total, total),
  }
}

function nextTask(): Promise<void> {
  // A timer, because a promise that is already resolved would continue before the page could draw.
  return new Promise((resolve) => setTimeout(resolve))
}
