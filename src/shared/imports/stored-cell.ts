// What becomes of a file's cell in a column of some type? Asked for the preview and for the import itself, so that the
// user sees what will be stored.

import type { CsvCell } from './csv-parser'
import { holdsDates, withIsoDates, type DateOrder } from './iso-dates'

/**
 * Returns what turns a cell into the value for a column; undefined when the column takes every cell as it is. Dates are
 * written year first. A blank is NULL unless the type has an empty value of its own: many programs put quotes around
 * every cell, also where a number or a date is missing.
 */
export function storedCell(
  type: string,
  dateOrder: DateOrder,
): ((cell: string) => CsvCell) | undefined {
  if (HAS_EMPTY_VALUE.test(type)) return undefined
  const isDate = holdsDates(type)
  return (cell) => {
    if (cell.trim() === '') return null
    return isDate ? withIsoDates(cell, dateOrder) : cell
  }
}

/** Extensions may lie in any schema. */
const HAS_EMPTY_VALUE =
  /^(?:.*\.)?(?:text|"?char"?|character|varchar|character varying|bpchar|name|citext|bytea|xml|hstore|ltree|tsvector|tsquery|bit varying|varbit)(?:\s*\(\d+\))?$/i
