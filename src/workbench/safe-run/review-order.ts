// In which order do the columns of a review stand? In that of the table, unless a change would be out of
// sight: then the changed columns follow the key, so that nobody has to look for what a statement does.

export interface ReviewColumn {
  readonly width: number
  readonly isKey: boolean
  readonly isChanged: boolean
}

/** The places of the columns in the table, in the order in which they are shown. */
export function reviewOrder(columns: readonly ReviewColumn[], roomPx: number): readonly number[] {
  const places = columns.map((_, place) => place)
  const lastChanged = columns.findLastIndex(({ isChanged }) => isChanged)
  const reachPx = columns.slice(0, lastChanged + 1).reduce((sum, { width }) => sum + width, 0)
  if (reachPx <= roomPx) return places
  const rank = (place: number) => {
    const { isKey, isChanged } = columns[place]!
    return isKey ? 0 : isChanged ? 1 : 2
  }
  return places.sort((a, b) => rank(a) - rank(b))
}
