// Long lists of an answer travel ahead of it, in parts: opened in one go, the tables of thousands of schemas would
// keep the page from answering a key.

const PART_ITEMS = 5_000

/** Takes one part of the list that belongs under this name in the answer. */
export type SendItemsAhead = (field: string, items: unknown[]) => void

/** Returns the answer without the lists that it has sent ahead. */
export function sendListsAhead(value: unknown, send: SendItemsAhead): unknown {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value
  const long = Object.entries(value).filter(
    (entry): entry is [string, unknown[]] =>
      Array.isArray(entry[1]) && entry[1].length > PART_ITEMS,
  )
  if (long.length === 0) return value
  for (const [field, list] of long) {
    for (let from = 0; from < list.length; from += PART_ITEMS) {
      send(field, list.slice(from, from + PART_ITEMS))
    }
  }
  return { ...value, ...Object.fromEntries(long.map(([field]) => [field, []])) }
}
