import type { WorkbenchTab } from '../session/workbench-tab'

/** Whether a SQL tab holds text that was not saved. An emptied file is a change, an empty new tab is not. */
export function isTabDirty({ kind, sql, cleanSql = '', fileName }: WorkbenchTab): boolean {
  return kind === 'sql' && sql !== cleanSql && (sql.trim() !== '' || fileName !== undefined)
}
