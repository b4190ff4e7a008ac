import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

const hand = vi.hoisted(() => ({ rests: true }))
vi.mock('../../base/hand-rests', async (original) => ({
  ...(await original<object>()),
  watchHand: () => () => hand.rests,
}))
afterEach(() => {
  hand.rests = true
  vi.unstubAllGlobals()
})

test.each([
  ['in front', { rests: true }],
  ['behind the text that the user goes on typing', { rests: false }],
])('a definition opens %s', async (_, { rests }) => {
  const { session } = await openSessionStore()
  await session.getState().connectSaved('a')
  const { activeTabId } = session.getState()
  const { createEntityActions } = await import('./entity-actions')
  hand.rests = rests
  createEntityActions({ tell: () => {}, confirm: () => {} }).openDefinition({
    type: 'extension',
    key: 'citext',
    level: 2,
    parentKey: null,
    extension: { schema: 'public', name: 'citext', version: '1.6' },
  })
  await expect.poll(() => session.getState().tabs).toHaveLength(2)
  const { tabs, activeTabId: shown } = session.getState()
  expect(tabs[1]?.sql).toContain('CREATE EXTENSION')
  expect(shown === activeTabId).toBe(!rests)
})

test('on MySQL, dropping an object does not commit what the user has pending', async () => {
  const { session, bridge } = await openSessionStore({ 'query.run': () => ({ rows: [] }) })
  await session.getState().connectSaved('a')
  const { activeConfig } = session.getState()
  session.setState({ activeConfig: { ...activeConfig!, engine: 'mysql' }, txnState: 'active' })
  const { createEntityActions } = await import('./entity-actions')
  const tell = vi.fn()
  createEntityActions({ tell, confirm: () => {} }).runWrite('DROP TABLE `a`;', 'drop a')
  expect(tell).toHaveBeenCalledWith({
    error: true,
    text: expect.stringContaining('Commit or roll it back first'),
  })
  expect(bridge.calls.map(({ name }) => name)).not.toContain('query.run')
})
