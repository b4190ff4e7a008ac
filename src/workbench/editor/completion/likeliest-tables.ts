// Which tables of other schemas are worth a suggestion? Thousands of schemas may have the same tables, and the editor
// asks again at each key.

import type { SchemaTable } from '../../../shared/schema/schema-info'

const FEW = 5_000 // all of these are offered
const MOST_OF_A_KIND = 100 // the editor shows no more

/** Of many tables, returns the first whose schema begins with the letters, then others that contain them. */
export function likeliestTables(
  tables: readonly SchemaTable[],
  typed: string,
): readonly SchemaTable[] {
  if (tables.length <= FEW) return tables
  const letters = typed.toLowerCase()
  const places = new Map<string, number>() // of the letters, by name: the same names come again and again
  const placeIn = (name: string) => {
    const known = places.get(name)
    if (known !== undefined) return known
    const place = name.toLowerCase().indexOf(letters)
    places.set(name, place)
    return place
  }
  const beginning: SchemaTable[] = []
  const containing: SchemaTable[] = []
  for (const table of tables) {
    const place = placeIn(table.schema)
    if (place === 0) beginning.push(table)
    else if (place > 0 || placeIn(table.name) >= 0) containing.push(table)
    if (beginning.length === MOST_OF_A_KIND) break
  }
  return [...beginning, ...containing.slice(0, MOST_OF_A_KIND)]
}
