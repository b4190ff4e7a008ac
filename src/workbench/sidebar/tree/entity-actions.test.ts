import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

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
