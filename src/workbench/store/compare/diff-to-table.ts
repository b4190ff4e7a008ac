// A comparison as a table that can be written to a file: what became of each row, and both values of a cell.

import {
  leftCell,
  rightCell,
  type CellValue,
  type CompareDiff,
  type CompareRow,
  type CompareSource,
  type DiffKind,
} from './compare-records'

export interface DiffTable {
  readonly columns: string[]
  readonly rows: CellValue[][]
}

export function diffToTable(
  diff: CompareDiff,
  { a, b }: { a: CompareSource; b: CompareSource },
  kinds: ReadonlySet<DiffKind>,
): DiffTable {
  const isKey = (column: number) => diff.keyIndexes.includes(column)
  return {
    columns: [
      'diff',
      'changed_columns',
      ...diff.columns.flatMap((name, column) =>
        isKey(column) ? [name] : [`${name} (A)`, `${name} (B)`],
      ),
    ],
    rows: diff.rows
      .filter(({ kind }) => kinds.has(kind))
      .flatMap(singleRows)
      .map((row) => [
        row.kind,
        row.changed.map((column) => diff.columns[column]).join(', '),
        ...diff.columns.flatMap((_name, column) => {
          const values = [
            leftCell(diff, a, row, column) ?? null,
            rightCell(diff, b, row, column) ?? null,
          ]
          return isKey(column) ? [values[0] ?? values[1]] : values
        }),
      ]),
  }
}

/** Every row that shares its key with another, one by one. */
function singleRows(row: CompareRow): CompareRow[] {
  if (row.kind !== 'duplicate') return [row]
  const alone = { kind: row.kind, changed: [] }
  return [
    ...(row.lis ?? []).map((li) => ({ ...alone, li, ri: -1 })),
    ...(row.ris ?? []).map((ri) => ({ ...alone, li: -1, ri })),
  ]
}
