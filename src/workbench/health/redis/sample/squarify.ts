// Where does each item of a treemap lie? Areas stand for values, in rectangles as close to squares as rows allow.

export interface PlacedItem<Item> {
  readonly item: Item
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

interface Area<Item> {
  readonly item: Item
  readonly area: number
}

/** Places the items, the largest first. Items without a value get no room. */
export function squarify<Item>(
  items: readonly Item[],
  valueOf: (item: Item) => number,
  width: number,
  height: number,
): PlacedItem<Item>[] {
  const valued = items.filter((item) => valueOf(item) > 0)
  const total = valued.reduce((sum, item) => sum + valueOf(item), 0)
  if (total <= 0 || width <= 0 || height <= 0) return []
  const areas = valued
    .map((item) => ({ item, area: (valueOf(item) * width * height) / total }))
    .sort((one, other) => other.area - one.area)

  const placed: PlacedItem<Item>[] = []
  const free = { x: 0, y: 0, width, height }
  let row: Area<Item>[] = []

  function layOut(): void {
    const sum = sumOf(row)
    const isColumn = free.width >= free.height
    const depth = sum / (isColumn ? free.height : free.width)
    let offset = 0
    for (const { item, area } of row) {
      const length = area / depth
      placed.push(
        isColumn
          ? { item, x: free.x, y: free.y + offset, width: depth, height: length }
          : { item, x: free.x + offset, y: free.y, width: length, height: depth },
      )
      offset += length
    }
    if (isColumn) {
      free.x += depth
      free.width -= depth
    } else {
      free.y += depth
      free.height -= depth
    }
  }

  for (const next of areas) {
    const side = Math.min(free.width, free.height)
    if (row.length === 0 || worstRatio([...row, next], side) <= worstRatio(row, side)) {
      row.push(next)
    } else {
      layOut()
      row = [next]
    }
  }
  layOut()
  return placed
}

/** Returns the worst ratio of the longer to the shorter side if these areas fill a row along this length. */
function worstRatio(row: readonly Area<unknown>[], side: number): number {
  const sum = sumOf(row)
  const largest = row[0]!.area
  const smallest = row.at(-1)!.area
  return Math.max((side ** 2 * largest) / sum ** 2, sum ** 2 / (side ** 2 * smallest))
}

function sumOf(row: readonly Area<unknown>[]): number {
  return row.reduce((sum, { area }) => sum + area, 0)
}
