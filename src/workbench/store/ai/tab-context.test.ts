/*
 * Describes one table tab with and without row data, and checks the shortened column list along
 * the way.
 */
import { expect, test } from 'vitest'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import { createTableTab, type WorkbenchTab } from '../session/workbench-tab'
import { tabContext } from './tab-context'

test('the values of filters are told only where the user lets rows leave', () => {
  const tab: WorkbenchTab = {
    ...createTableTab(50, 'public', 'orders'),
    filters: [
      { id: '1', column: 'email', op: '=', value: 'ann@example.com' },
      { id: '2', column: 'note', op: 'IS NULL', value: '', enabled: false },
    ],
  }
  // Five more than the limit of 40: c0 to c39 are named, and the rest becomes "+5 more".
  const columns = Array.from({ length: 45 }, (_, n) => ({
    schema: 'public',
    table: 'orders',
    name: `c${n}`,
    ordinal: n,
    dataType: 'text',
  }))
  const schema = SchemaInfo.parse({ schemas: [], tables: [], columns })
  const session = { tabs: [tab], activeTabId: tab.id, schema }
  const told = tabContext(session, { rowData: false })
  // IS NULL compares with no value, so there is nothing to hide; a disabled filter is still told,
  // marked as off.
  expect(told).toContain('c39 +5 more; sort: none; filters: email = <hidden>; note IS NULL (off);')
  expect(tabContext(session, { rowData: true })).toContain('email = ann@example.com')
})
