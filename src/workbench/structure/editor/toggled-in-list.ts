// A copy of the list with the item at its end, or without it when it was there.
export function toggledInList<Item>(items: readonly Item[], item: Item): readonly Item[] {
  return items.includes(item) ? items.filter((other) => other !== item) : [...items, item]
}
