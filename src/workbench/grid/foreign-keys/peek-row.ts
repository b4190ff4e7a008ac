// The row that a key refers to, read to be shown beside the cell.

import { useEffect, useState } from 'react'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import type { ColumnMeta, Row } from '../../../shared/results/query-result'
import { errorText } from '../../../shared/errors/error-text'
import { useSession } from '../../store/use-session'
import { starOf } from '../../store/tables/table-key'
import { buildPeekSql } from './foreign-key-sql'
import { specialColumnsNow, keyLookup, recentAnswers } from './key-reads'
import type { FkLookup } from './key-lookup'

export type PeekResult =
  | { readonly status: 'ok'; readonly columns: readonly ColumnMeta[]; readonly row: Row }
  | { readonly status: 'missing' }
  | { readonly status: 'error'; readonly message: string }

const recentRows = recentAnswers<PeekResult>()

/** Returns the row that a key refers to; undefined while it is being read. */
export function usePeekRow(
  schema: string,
  table: string,
  lookup: FkLookup,
): PeekResult | undefined {
  const [loaded, setLoaded] = useState<{ lookup: FkLookup; result: PeekResult }>()
  useEffect(() => {
    let isWanted = true
    void fetchPeekRow(schema, table, lookup).then((result) => {
      if (isWanted) setLoaded({ lookup, result })
    })
    return () => {
      isWanted = false
    }
  }, [schema, table, lookup])
  return loaded?.lookup === lookup ? loaded.result : undefined
}

/** Reads the row that a key refers to. Never fails: an error is returned but not kept, so the next look tries again. */
export async function fetchPeekRow(
  schema: string,
  table: string,
  lookup: FkLookup,
): Promise<PeekResult> {
  const session = useSession.getState()
  const dialect = dialectFor(session.activeConfig?.engine)
  const columns = starOf(session.schema, schema, table, dialect)
  const query = buildPeekSql(schema, table, lookup, dialect, specialColumnsNow, columns)
  const question = JSON.stringify(query)
  const recent = recentRows()
  const known = recent.get(question)
  if (known) return known
  try {
    const { columns, rows } = await keyLookup(query)
    const row = rows[0]
    const result: PeekResult = row ? { status: 'ok', columns, row } : { status: 'missing' }
    recent.set(question, result)
    return result
  } catch (error) {
    return { status: 'error', message: errorText(error) }
  }
}
