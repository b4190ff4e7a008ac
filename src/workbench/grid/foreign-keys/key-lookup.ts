// From a row to the rows that its keys connect it with: what must be equal over there.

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

/** One referencing table, and what it holds where it means the current row. */
export interface IncomingRequest {
  readonly group: ForeignKeyGroup
  readonly lookup: FkLookup
}

/** `read` gives the row's text in a column of its own table. A key that is not complete refers to nothing. */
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

/** `row` is as the server sent it: others cannot refer to a value that is only staged. */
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

/** Tells requests apart: the same text asks for the same rows. */
export function requestsKey(requests: readonly IncomingRequest[]): string {
  return requests
    .map(({ group, lookup }) => JSON.stringify([group.key, ...lookup.match.flatMap(Object.values)]))
    .join('\n')
}

/** What `openForeignRow` of the session store wants to know. */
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
