// Opens the rows that the worker packed. The code that packs and checks them is in another file,
// since every page load waits for the script that holds this one.

import { decode } from '../protocol/encoding'
import type { PackedRows, QueryResultInTransit } from './packed-rows'
import type { QueryResult, Row } from './query-result'

export function openRows(result: QueryResultInTransit): QueryResult {
  return { ...result, rows: openedRows(result.rows) }
}

export function openedRows(rows: Row[] | PackedRows): Row[] {
  return Array.isArray(rows) ? rows : allRows(rows)
}

export function unpackRows(part: Uint8Array): Row[] {
  return decode(part) as Row[]
}

/** The result with the rows that arrived ahead of it, by the index of their part. */
export function withRowsAhead(value: unknown, ahead: readonly Row[][]): unknown {
  const result = value as QueryResultInTransit
  return Array.isArray(result.rows) ? result : { ...result, rows: allRows(result.rows, ahead) }
}

function allRows({ packed }: PackedRows, ahead: readonly Row[][] = []): Row[] {
  return packed.flatMap((part, index) => {
    const rows = part ? unpackRows(part) : ahead[index]
    if (!rows) throw new Error('Some rows of this result were lost on their way.')
    return rows
  })
}
