/** Returns the columns that must still be pinned so that every column up to the target is. */
export function columnsToFreeze(
  visibleNames: readonly string[],
  target: string,
  alreadyPinned: ReadonlySet<string>,
): string[] {
  const upTo = visibleNames.slice(0, visibleNames.indexOf(target) + 1)
  return upTo.filter((name) => !alreadyPinned.has(name))
}
