import { expect, test } from 'vitest'
import {
  MAX_SQL_CHARS,
  parsePersistedTabs,
  restoreTabs,
  serializeTabs,
} from './persisted-tab-strip'
import { createEmptyTab, createTableTab, type WorkbenchTab } from '../session/workbench-tab'

test('tabs come back as they were, without what cannot be stored', () => {
  const filter = { id: '1', column: 'age', op: '>', value: '9', enabled: false } as const
  const long = { ...createEmptyTab(50, 'long.sql'), sql: 'x'.repeat(MAX_SQL_CHARS + 1) }
  const file = {
    ...createEmptyTab(50, 'a.sql'),
    sql: 'select 2',
    cleanSql: 'select 1',
    fileName: 'a',
    workspaceFile: {
      workspaceId: '0123456789ab',
      root: '/team',
      path: 'a.sql',
      rev: 'r0',
      description: 'Per day',
      connection: 'shop',
    },
    queryVars: { day: { mode: 'text', value: '1' } },
    typedVars: ['day'],
  } as const
  const table: WorkbenchTab = {
    ...createTableTab(25, 'crm', 'users'),
    filters: [filter],
    tableSort: [{ column: 'age', direction: 'desc' }],
    viewMode: 'structure',
    page: 4,
  }
  const request = { method: 'POST', path: '/logs/_search', body: '{"size": 1}' }
  const ofConsole: WorkbenchTab = {
    ...createEmptyTab(50, 'console'),
    kind: 'os-console',
    osRequest: request,
  }
  const search: WorkbenchTab = {
    ...createEmptyTab(50, 'logs · search'),
    kind: 'os-search',
    osIndex: 'logs',
    osBody: '{"size": 1}',
    osView: 'dsl',
  }
  const diagram: WorkbenchTab = { ...createEmptyTab(50), kind: 'er-diagram' }

  const stored = JSON.stringify(
    serializeTabs([long, diagram, file, ofConsole, search, table], table.id),
  )
  const restored = restoreTabs(parsePersistedTabs(JSON.parse(stored))!, 50)
  expect(restored.tabs).toEqual([
    { ...file, id: expect.any(String) },
    { ...ofConsole, id: expect.any(String) },
    { ...search, id: expect.any(String) },
    { ...table, id: restored.activeTabId, page: 0 },
  ])
  expect(serializeTabs([long, diagram], long.id)).toMatchObject({ activeIndex: 0, tabs: [] })
  const secret = { method: 'PUT', path: '/_security/user/a', body: '{"password": "hunter22"}' }
  expect(serializeTabs([{ ...ofConsole, osRequest: secret }], '').tabs).toMatchObject([
    { osRequest: { ...secret, body: '' } },
  ])
})

const good = { kind: 'sql', title: 'b', sql: 'select 1' }
const table = { kind: 'table', title: '', tableSchema: 'public', tableName: 't' }

test.each<[string, unknown, object | undefined]>([
  ['another version', { v: 2, activeIndex: 0, tabs: [good] }, undefined],
  ['no list', { v: 1, activeIndex: 0, tabs: {} }, undefined],
  ['no readable tab', { v: 1, activeIndex: 0, tabs: [{ kind: 'sql' }, null] }, undefined],
  [
    'an active tab that is unreadable',
    { v: 1, activeIndex: 0, tabs: [7, good] },
    { activeIndex: 0 },
  ],
  [
    'an unreadable tab before it',
    { v: 1, activeIndex: 2, tabs: [7, table, good] },
    { activeIndex: 1 },
  ],
  ['an index past the end', { v: 1, activeIndex: 9, tabs: [good] }, { activeIndex: 0 }],
  [
    'damaged details',
    { v: 1, tabs: [{ ...table, pageSize: 0, filters: 'all' }] },
    { tabs: [{ filters: [], tableSort: [], viewMode: 'data', pageSize: undefined }] },
  ],
])('reads a strip with %s', (_, document, strip) => {
  const parsed = parsePersistedTabs(document)
  if (strip) expect(parsed).toMatchObject(strip)
  else expect(parsed).toBeUndefined()
})
