// Which values identify the rows that foreign keys connect with a given row?

import type { ColumnMeta, Row } from '../../../shared/results/query-result'
import { cellToText } from '../../store/tables/cell-to-text'
import type { ForeignKeyGroup } from './foreign-key-group'

export interface FkLookup {
  readonly match: readonly KeyMatch[] // never empty
}

export interface KeyMatch {
  readonly column: string // of the table on the other side
  readonly value: string
}

/** A foreign key of another table, and the values with which its rows refer to the current one. */
export interface IncomingRequest {
  readonly group: ForeignKeyGroup
  readonly lookup: FkLookup
}

/**
 * Returns the values to look for in the other table; undefined when a part of the key is missing. `read`
 * returns the row's text in a column of its own table.
 */
export function lookupForRow(
  { pairs }: ForeignKeyGroup,
  direction: 'outgoing' | 'incoming',
  read: (column: string) => string | null | undefined,
): FkLookup | undefined {
  const match: KeyMatch[] = []
  for (const { column, refColumn } of pairs) {
    const [own, other] = direction === 'outgoing' ? [column, refColumn] : [refColumn, column]
    const value = read(own)
    if (value === null || value === undefined) return undefined
    match.push({ column: other, value })
  }
  return match.length > 0 ? { match } : undefined
}

/**
 * Lists the keys by which other rows can refer to this one. `row` must be as the server sent it, since no row
 * refers to a staged value.
 */
export function incomingRequestsForRow(
  groups: readonly ForeignKeyGroup[],
  columns: readonly ColumnMeta[],
  row: Row,
): IncomingRequest[] {
  const read = (name: string) => {
    const index = columns.findIndex((column) => column.name === name)
    return index < 0 ? undefined : cellToText(row[index])
  }
  return groups.flatMap((group) => {
    const lookup = lookupForRow(group, 'incoming', read)
    return lookup ? [{ group, lookup }] : []
  })
}

/** Returns the same text for requests that ask for the same rows. */
export function requestsKey(requests: readonly IncomingRequest[]): string {
  return requests
    .map(({ group, lookup }) => JSON.stringify([group.key, ...lookup.match.flatMap(Object.values)]))
    .join('\n')
}

/** The arguments of `openForeignRow` in the session store. */
export interface OpenArgs {
  readonly schema: string
  readonly table: string
  readonly column: string
  readonly value: string
  readonly also: readonly KeyMatch[]
}

export function openArgs(schema: string, table: string, { match }: FkLookup): OpenArgs {
  const [first, ...also] = match
  return { schema, table, column: first?.column ?? '', value: first?.value ?? '', also }
}
