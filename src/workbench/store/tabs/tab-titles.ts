// Names for new tabs and for copies.

import type { WorkbenchTab } from '../session/workbench-tab'

type Titled = Pick<WorkbenchTab, 'kind' | 'title'>

/** query-8.sql after query-7.sql, whatever other names there are. */
export function nextSqlTabTitle(tabs: readonly Titled[]): string {
  const numbers = tabs.map(({ kind, title }) =>
    kind === 'sql' ? Number(/^query-(\d+)\.sql$/.exec(title)?.[1] ?? 0) : 0,
  )
  return `query-${Math.max(0, ...numbers) + 1}.sql`
}

/** query-3 (2).sql for a copy of query-3.sql. */
export function duplicateTitle(title: string, tabs: readonly Titled[]): string {
  const extension = title.endsWith('.sql') ? '.sql' : ''
  const stem = title.slice(0, title.length - extension.length)
  for (let copy = 2; ; copy++) {
    const candidate = `${stem} (${copy})${extension}`
    if (!tabs.some((tab) => tab.title === candidate)) return candidate
  }
}
