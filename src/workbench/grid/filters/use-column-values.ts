import { useRef, useState } from 'react'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import type { QueryResult } from '../../../shared/results/query-result'
import type { MaskRule } from '../../../shared/settings/settings-shape'
import { detectMaskedColumns } from '../../store/presentation/detect-masked-columns'
import { usePresentation } from '../../store/presentation/presentation-config'
import { lookUp } from '../../store/tables/look-up'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import { buildDistinctValuesSql } from '../../store/tables/table-page-sql'

const TIMEOUT_MS = 5_000

/** Some of the values that a column of the shown table holds, asked for with `load`. */
export function useColumnValues(column: string) {
  const { schema, table, result } = useActiveTabSelect((tab) => ({
    schema: tab?.tableSchema,
    table: tab?.tableName,
    result: tab?.queryResult,
  }))
  const { active: isPresenting, rules } = usePresentation()
  const [values, setValues] = useState<readonly string[]>([])
  const [isLoading, setLoading] = useState(false)
  const newest = useRef(0)

  async function load(): Promise<void> {
    const request = ++newest.current
    if (!schema || !table || !column) return
    setLoading(true)
    const found = await readValues(schema, table, column)
    if (request !== newest.current) return
    setValues(found)
    setLoading(false)
  }

  /** Ignores the answer that is still on its way. */
  function drop(): void {
    newest.current++
    setLoading(false)
  }

  // What an audience must not see in the grid must not be suggested either.
  const isHidden = isPresenting && isMasked(column, values, result, rules)
  return { values: isHidden ? [] : values, isLoading, load, drop }
}

/** Returns nothing when the values cannot be read, since suggestions are only a help. */
async function readValues(schema: string, table: string, column: string): Promise<string[]> {
  const session = useSession.getState()
  const dialect = dialectFor(session.activeConfig?.engine)
  try {
    const query = buildDistinctValuesSql({ dialect, schema, table }, column)
    const { rows } = await lookUp(session, query, TIMEOUT_MS)
    return rows.flatMap(([cell]) =>
      cell === null || cell === undefined || cell === '' ? [] : [String(cell)],
    )
  } catch {
    return []
  }
}

/** Whether the column is masked in the grid, or these values look as if they should be. */
function isMasked(
  column: string,
  values: readonly string[],
  result: QueryResult | null | undefined,
  rules: MaskRule,
): boolean {
  const { columns = [], rows = [] } = result ?? {}
  const shown = columns.findIndex(({ name }) => name === column)
  if (detectMaskedColumns(columns, rows, rules).has(shown)) return true
  const itself = { name: column, dataTypeID: 0, dataTypeName: columns[shown]?.dataTypeName ?? '' }
  const asRows = values.map((value) => [value])
  return detectMaskedColumns([itself], asRows, rules).has(0)
}
