// What a key does in a tree.

export interface TreeRow {
  readonly key: string
  readonly parentKey: string | null
  readonly expanded?: boolean
}

export type TreeKeyAction =
  | { readonly type: 'focus' | 'activate'; readonly index: number }
  | { readonly type: 'expand' | 'collapse'; readonly key: string }

/** `focused` is -1 before any row was chosen; the keys then begin at the near end. */
export function treeKeyAction<Row extends TreeRow>(
  rows: readonly Row[],
  focused: number,
  key: string,
  canExpand: (row: Row) => boolean,
): TreeKeyAction | undefined {
  const last = rows.length - 1
  if (last < 0) return undefined
  const focus = (index: number) =>
    ({ type: 'focus', index: Math.min(Math.max(index, 0), last) }) as const
  switch (key) {
    case 'ArrowDown':
      return focus(focused + 1)
    case 'ArrowUp':
      return focus(focused < 0 ? last : focused - 1)
    case 'Home':
      return focus(0)
    case 'End':
      return focus(last)
  }
  const index = Math.max(focused, 0)
  const row = rows[index]
  if (!row) return undefined
  switch (key) {
    case 'ArrowRight':
      if (!canExpand(row)) return undefined
      if (!row.expanded) return { type: 'expand', key: row.key }
      return rows[index + 1]?.parentKey === row.key ? focus(index + 1) : undefined
    case 'ArrowLeft':
      if (row.expanded) return { type: 'collapse', key: row.key }
      return row.parentKey === null
        ? undefined
        : focus(rows.findIndex((other) => other.key === row.parentKey))
    case 'Enter':
      return { type: 'activate', index }
    default:
      return undefined
  }
}

/** The next row whose name begins with the letter; the focused one is the last to be asked. */
export function typedRow<Row>(
  rows: readonly Row[],
  focused: number,
  letter: string,
  nameOf: (row: Row) => string,
): number | undefined {
  const wanted = letter.toLowerCase()
  const from = Math.max(focused, 0) + 1
  for (let step = 0; step < rows.length; step++) {
    const index = (from + step) % rows.length
    if (nameOf(rows[index]!).toLowerCase().startsWith(wanted)) return index
  }
  return undefined
}
