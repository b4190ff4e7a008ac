/*
 * Tests the rail's logic without rendering it: the fallback to the details, the closing in a
 * narrow window and the reading of row-level security rules. The later tests open a session store
 * first and then import the module under test dynamically.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import { shownPanel } from './shown-panel'

// Stubbed globals would otherwise carry over into the next test.
afterEach(() => vi.unstubAllGlobals())

// The expected panels stand in the order of the tools below: query, role, rls. SQLite keeps the
// query, but its role and rls fall back to the details.
test.each([
  ['postgres', ['query', 'role', 'rls']],
  ['sqlite', ['query', 'details', 'details']],
  ['redis', ['details', 'details', 'details']],
] as const)('the tools of %s', (engine, expected) => {
  const tools = ['query', 'role', 'rls'] as const
  expect(tools.map((mode) => shownPanel(mode, engine))).toEqual(expected)
  expect(shownPanel('ai', engine)).toBe('ai')
})

test('a narrow window closes the rail once, and a wide one brings it back', async () => {
  const { session } = await openSessionStore()
  const { makeRoom } = await import('./use-narrow-window')
  const widen = (innerWidth: number) => {
    Object.assign(window, { innerWidth })
    // Assigning innerWidth fires no resize event, so the check is called by hand.
    makeRoom()
    return session.getState().rightPanelMode
  }
  expect([widen(1300), widen(1100), widen(1300)]).toEqual(['details', null, 'details'])
  // The rail closes here, and the user opens it again while the window is narrow. At 1000 the
  // window was already narrow, so the rail stays. At 1300 it is open and nothing needs restoring.
  // The next step to 1100 crosses the limit again and closes it.
  widen(1100)
  session.getState().setRightPanelMode('details')
  expect([widen(1000), widen(1300), widen(1100)]).toEqual(['details', 'details', null])
})

test('a failed reading of policies is no empty list', async () => {
  const { bridge } = await openSessionStore()
  const { readRlsRules } = await import('./rls-policies')
  // The query that names pg_policies gets one policy, and the other gets false for the switch. The
  // two nulls must arrive as empty strings.
  const rowsOf = (sql: string) =>
    sql.includes('pg_policies') ? [['own', 'ALL', 'public', null, null, 'PERMISSIVE']] : [[false]]
  bridge.answers['query.run'] = (sql: string) => ({ rows: rowsOf(sql) })
  expect(await readRlsRules('public', 'notes')).toEqual({
    isOn: false,
    policies: [
      {
        name: 'own',
        cmd: 'ALL',
        roles: 'public',
        qual: '',
        withCheck: '',
        permissive: 'PERMISSIVE',
      },
    ],
  })
  bridge.answers['query.run'] = () => Promise.reject(new Error('permission denied'))
  await expect(readRlsRules('public', 'notes')).rejects.toThrow('permission denied')
})
