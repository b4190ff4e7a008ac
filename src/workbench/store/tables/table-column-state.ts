// How has the user arranged a table's columns: their widths, and which are hidden or kept in sight? This is
// remembered for each table of a connection, by column name, and outlives the tab.

import type { ColumnMeta } from '../../../shared/results/query-result'
import type { ColumnStateEntry } from '../../../shared/settings/settings-shape'
import type { Session, SessionGet } from '../session/session'
import { viewToRemember, type TabPatch, type WorkbenchTab } from '../session/workbench-tab'

type Widths = ColumnStateEntry['widths']

/** The hidden and sticky columns that a new tab on this table begins with. The widths follow with its first rows. */
export function rememberedColumns(session: Session, schema: string, table: string): TabPatch {
  const entry = savedEntry(session, schema, table)
  if (!entry) return {}
  return { hiddenColumns: new Set(entry.hidden), stickyColumns: new Set(entry.sticky) }
}

/** The column widths for newly read rows, whose columns may stand elsewhere than before. */
export function widthsFor(
  session: Session,
  tab: WorkbenchTab,
  columns: readonly ColumnMeta[],
): ReadonlyMap<number, number> {
  const before = tab.queryResult?.columns
  const isSame =
    before?.length === columns.length && columns.every(({ name }, i) => before[i]?.name === name)
  if (isSame) return tab.columnWidths
  const { tableSchema = '', tableName = '' } = tab
  const widths = new Map(
    Object.entries({
      ...savedEntry(session, tableSchema, tableName)?.widths,
      ...widthsByName(tab),
    }),
  )
  return new Map(
    columns.flatMap(({ name }, index) => {
      const width = widths.get(name)
      return width === undefined ? [] : [[index, width] as const]
    }),
  )
}

export async function saveColumnState(get: SessionGet, tabId: string): Promise<void> {
  const { activeConfig, tabs } = get()
  const tab = tabs.find(({ id }) => id === tabId)
  if (!activeConfig || tab?.kind !== 'table' || !tab.tableSchema || !tab.tableName) return
  const key = columnStateKey(activeConfig.id, tab.tableSchema, tab.tableName)
  await get().changeSettings(({ tableColumnState }) => {
    const { [key]: saved, ...others } = tableColumnState
    const entry: ColumnStateEntry = {
      widths: { ...saved?.widths, ...widthsByName(tab) }, // hidden columns keep theirs
      hidden: [...viewToRemember(tab).hiddenColumns].filter(
        (name) => !tab.agentHiddenColumns?.has(name),
      ),
      sticky: [...tab.stickyColumns],
    }
    if (JSON.stringify(entry) === JSON.stringify(saved ?? NOTHING)) return {}
    const isEmpty = JSON.stringify(entry) === JSON.stringify(NOTHING)
    return { tableColumnState: isEmpty ? others : { ...others, [key]: entry } }
  })
}

const NOTHING: ColumnStateEntry = { widths: {}, hidden: [], sticky: [] }

function widthsByName({ columnWidths, queryResult }: WorkbenchTab): Widths {
  const named = [...columnWidths].flatMap(([index, width]) => {
    const name = queryResult?.columns[index]?.name
    return name === undefined ? [] : [[name, width] as const]
  })
  return Object.fromEntries(named)
}

function savedEntry(
  { activeConfig, settings }: Session,
  schema: string,
  table: string,
): ColumnStateEntry | undefined {
  return activeConfig
    ? settings.tableColumnState[columnStateKey(activeConfig.id, schema, table)]
    : undefined
}

function columnStateKey(connectionId: string, schema: string, table: string): string {
  return `${connectionId}:${schema}.${table}`
}
