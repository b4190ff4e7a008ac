// Opens the rows that the worker packed. Apart from the packing and its checks, since the script that
// every page load waits for carries this file.

import { decode } from '../protocol/encoding'
import type { PackedRows, QueryResultInTransit } from './packed-rows'
import type { QueryResult, Row } from './query-result'

export function openRows(result: QueryResultInTransit): QueryResult {
  const { rows } = result
  return { ...result, rows: Array.isArray(rows) ? rows : unpackRows(rows) }
}

export function unpackRows({ packed }: PackedRows): Row[] {
  return packed.flatMap((part) => decode(part) as Row[])
}
