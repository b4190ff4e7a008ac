/*
 * Checks the order and nesting of the rows by printing each with an indent for its level.
 */
import { expect, test } from 'vitest'
import { queryTree, rowName, workspaceRows } from './workspace-rows'

const query = (path: string, name: string) => ({ path, name, rev: '' })

test('queries stand in their folders, which come first and can be closed', () => {
  const queries = [
    query('b.sql', 'Same'),
    query('a.sql', 'Same'),
    query('reports/monthly/churn.sql', 'Churn'),
    query('reports/all.sql', 'All'),
  ]
  const workspace = { problems: [], profiles: [], notebooks: [], snippets: [], queries } as never
  const shown = (collapsed: string[]) =>
    workspaceRows(workspace, queryTree(queries), new Set(collapsed)).map(
      (row) => '  '.repeat(row.level - 1) + (row.type === 'query' ? row.query.path : rowName(row)),
    )
  // Both root queries are named `Same`, so their paths decide, and `a.sql` comes first although it
  // was given second.
  expect(shown(['Connections'])).toEqual([
    'Connections',
    'Queries',
    '  reports',
    '    monthly',
    '      reports/monthly/churn.sql',
    '    reports/all.sql',
    '  a.sql',
    '  b.sql',
  ])
  // What remains is the two sections, `reports` and the two root queries.
  expect(shown(['Connections', 'folder reports'])).toHaveLength(5)
})
