// What can be compared: the result of a query tab, the whole table of a table tab, and every connection that
// speaks SQL.

import { useMemo } from 'react'
import { isSqlEngine } from '../../../shared/engines/engine-caps'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import { translatePlaceholders } from '../../../shared/engines/translate-placeholders'
import { counted } from '../../../shared/plural'
import { sqlReading } from '../../../shared/sql/sql-reading'
import type { CompareSeed } from '../../store/compare/compare-session'
import { statementOf } from '../../store/compare/side-from-tab'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import { useSession } from '../../store/use-session'
import { tableTabExport } from '../exports/full-export'

export interface SqlConnection {
  readonly id: string | null // null: the open connection, which is not saved
  readonly name: string
  readonly isOpen: boolean
}

export function seedForTab(tab: WorkbenchTab): CompareSeed | undefined {
  if (tab.kind === 'table') {
    const sql = wholeTableSql(tab)
    const connectionId = useSession.getState().activeConfig?.id ?? null
    return sql === undefined ? undefined : { kind: 'query', connectionId, sql, tabTitle: tab.title }
  }
  const hasRows = tab.kind === 'sql' && (tab.queryResult?.columns.length ?? 0) > 0
  return hasRows ? { kind: 'tab', tabId: tab.id } : undefined
}

/** Returns the statement that reads the tab's rows again; empty when there is none. */
export function queryOfTab(tab: WorkbenchTab): string {
  return tab.kind === 'table' ? (wholeTableSql(tab) ?? '') : statementOf(tab)
}

export function comparableTabs(tabs: readonly WorkbenchTab[]) {
  return tabs.flatMap((tab) => {
    const { kind, tableName, queryResult } = tab
    if (kind === 'table' && tableName) return [{ tab, note: 'whole table' }]
    if (kind !== 'sql' || !queryResult?.columns.length) return []
    return [{ tab, note: counted(queryResult.rows.length, 'row') }]
  })
}

export function useSqlConnections(): readonly SqlConnection[] {
  const saved = useSession((session) => session.savedConnections)
  const open = useSession((session) => session.activeConfig)
  return useMemo(() => {
    const connections = saved
      .filter(({ engine }) => isSqlEngine(engine))
      .map(({ id, name }) => ({ id, name, isOpen: id === open?.id }))
    const isListed = !open || connections.some(({ isOpen }) => isOpen)
    return isListed ? connections : [{ id: null, name: open.name, isOpen: true }, ...connections]
  }, [saved, open])
}

/** Returns a query for the whole table. The values of its filters are written in: a comparison sends only a text. */
function wholeTableSql(tab: WorkbenchTab): string | undefined {
  const session = useSession.getState()
  const source = tableTabExport(session, tab)
  if (!source) return undefined
  const engine = session.activeConfig?.engine
  const { literal } = dialectFor(engine)
  const options = { reading: sqlReading(engine), inline: literal }
  return translatePlaceholders(source.sql, source.params, options).sql
}
