// Where may the value of a secret variable not be found? Wherever SQL is stored, or sent to a model.

import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

const TOKEN = 'tok-hunter2'
const WRITTEN = "select :day, id from t where k = :api_token and l = 'x'"
const KEPT = "select '2026-01-05', id from t where k = :api_token and l = 'x'"
const FULL = KEPT.replace(':api_token', `'${TOKEN}'`)

const rows = {
  columns: [{ name: 'id', dataTypeID: 23, dataTypeName: 'int4' }],
  rows: [[1]],
  rowCount: 1,
  durationMs: 1,
  truncated: true,
}

async function openTabThatRan() {
  const opened = await openSessionStore({ 'query.run': () => rows, 'compare.run': () => rows })
  const { session } = opened
  await session.getState().connectSaved('a')
  const tabId = session.getState().openSqlInNewTab(WRITTEN)
  const { patchTabById } = await import('../tabs/patch-tab')
  const workspaceFile = { workspaceId: 'w', root: '/w', path: 'a.sql', rev: 'r0' }
  const queryVars = {
    api_token: { mode: 'text', value: TOKEN },
    day: { mode: 'date', value: '2026-01-05' },
  } as const
  patchTabById(session.setState, tabId, { queryVars, workspaceFile, varsReviewed: true })
  await session.getState().runQuery()
  const tab = () => session.getState().tabs.find(({ id }) => id === tabId)!
  expect(tab().queryResult?.rows).toEqual([[1]])
  return { ...opened, tabId, tab }
}

test('the value of a secret variable is in nothing that is stored or sent to a model', async () => {
  const { session, storage, settings, bridge, tabId, tab } = await openTabThatRan()
  const { useCompare } = await import('../compare/use-compare')
  const { statementOf } = await import('../compare/side-from-tab')
  const { secretValues } = tab().queryResult!
  const compared = useCompare
    .getState()
    .open(
      { kind: 'tab', tabId },
      { kind: 'query', connectionId: 'b', sql: statementOf(tab()), secretValues },
    )
  await vi.waitFor(() =>
    expect(useCompare.getState().sessions.get(compared)?.b.status).toBe('ready'),
  )
  useCompare.getState().save(compared, 'Twins')
  session.getState().setActiveTab(tabId)
  await session.getState().saveCurrentTab('Mine')
  await vi.waitFor(() => expect(settings).toHaveProperty('savedComparisons'))

  const { flushPersistedTabs } = await import('../tabs/tab-persistence')
  await flushPersistedTabs()
  const { installRecoveryJournal, flushRecoveryJournal } =
    await import('../recovery/recovery-journal')
  const journals: unknown[] = []
  const keep = (journal: unknown) => journals.push(journal) > 0
  const stop = installRecoveryJournal(session, { save: keep, flush: async (text) => keep(text) })
  await flushRecoveryJournal()
  stop()
  const { tabContext } = await import('../ai/tab-context')

  const places = {
    'saved comparisons': settings.savedComparisons,
    'saved queries': settings.savedQueries,
    'remembered values': settings.variableHistory,
    'all settings': settings,
    "the window's storage": [...storage.items],
    'copies of the tabs': bridge.calls.filter(({ name }) => name === 'recovery.keepTabs'),
    'recovery journal': journals,
    'context of the chat': tabContext(session.getState(), { rowData: true }),
  }
  for (const [place, stored] of Object.entries(places)) {
    const text = JSON.stringify(stored)
    expect(text, place).toMatch(/:api_token|2026-01-05/) // the work itself is there
    expect(text, place).not.toContain(TOKEN)
  }
  expect(settings.savedComparisons).toMatchObject([{ a: { sql: KEPT }, b: { sql: KEPT } }])
})

test('what is read again still gets the secret, and says so when nobody knows it', async () => {
  const { session, bridge, tabId, tab } = await openTabThatRan()
  const { fullExportOf } = await import('../../results/exports/full-export')
  expect(fullExportOf(session.getState(), tab(), tab().queryResult!)?.sql).toBe(FULL)

  const { useCompare } = await import('../compare/use-compare')
  const { open, rerunSide, load } = useCompare.getState()
  const compared = open({ kind: 'tab', tabId })
  session.getState().closeTab(tabId)
  rerunSide(compared, 'a')
  const sent = () => bridge.calls.filter(({ name }) => name === 'compare.run')
  await vi.waitFor(() => expect(sent()).toHaveLength(1))
  expect(sent()[0]!.args[0]).toMatchObject({ sql: FULL, secrets: { api_token: TOKEN } })

  const side = { connectionId: 'b', sql: KEPT }
  const options = useCompare.getState().sessions.get(compared)!.options
  load(compared, { id: 's', name: 'Twins', a: side, b: side, options, savedAt: 0 })
  await vi.waitFor(() =>
    expect(useCompare.getState().sessions.get(compared)?.a.error).toMatch(/^Fill in :api_token/),
  )
  expect(sent()).toHaveLength(1)
})
