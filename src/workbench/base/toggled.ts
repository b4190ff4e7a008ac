// A copy of the set with the item added, or taken out when it was there.
export function toggled<Item>(items: ReadonlySet<Item>, item: Item): ReadonlySet<Item> {
  const copy = new Set(items)
  if (!copy.delete(item)) copy.add(item)
  return copy
}
