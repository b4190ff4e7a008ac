// Does 1.234 mean one thousand two hundred and thirty-four? Much of the world writes dots between the thousands, and a
// column of nothing but such numbers doesn't tell. So it stays text: nothing is read as a thousandth of what it was.

type Rows = readonly (readonly (string | null)[])[]

/** Whether the numbers of a table may be written with dots between their thousands, as in 1.234,50. */
export function dotsMayGroup(rows: Rows, delimiter: string): boolean {
  const cells = rows.slice(0, SEARCHED_ROWS).flat()
  const has = (pattern: RegExp) => cells.some((cell) => cell && pattern.test(cell.trim()))
  const hasDecimalCommas = has(/^-?(?:\d+|\d{1,3}(?:\.\d{3})+),\d{1,2}$/)
  return hasDecimalCommas || (delimiter === ';' && !has(/^-?(?:\d+\.(?:\d{1,2}|\d{4,})|0?\.\d+)$/))
}

/** Whether these values of a column, none of them blank, are such numbers in a table where dots may group. */
export function areGroupedNumbers(values: readonly string[]): boolean {
  const isGrouped = (value: string) => GROUPED.test(value)
  return (
    values.some(isGrouped) && values.every((value) => isGrouped(value) || UNGROUPED.test(value))
  )
}

/** The places of the columns that hold nothing but such numbers, in a table whose dots may group. */
export function groupedColumns(rows: Rows, delimiter: string): number[] {
  if (!dotsMayGroup(rows, delimiter)) return []
  const width = rows.reduce((widest, row) => Math.max(widest, row.length), 0)
  return Array.from({ length: width }, (_, at) => at).filter((at) =>
    areGroupedNumbers(rows.map((row) => row[at]?.trim() ?? '').filter((value) => value !== '')),
  )
}

const SEARCHED_ROWS = 1_000
const GROUPED = /^-?[1-9]\d{0,2}(?:\.\d{3})+$/
const UNGROUPED = /^-?\d{1,3}$/
