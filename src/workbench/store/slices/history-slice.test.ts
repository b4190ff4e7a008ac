import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

test('an open history follows the connection, unless the user has chosen one', async () => {
  const { session } = await openSessionStore({
    'history.list': ({ connectionId }: { connectionId: string }) => [{ sql: `on ${connectionId}` }],
  })
  const { connectSaved, setCanvasMode, loadHistory } = session.getState()
  const listed = () => session.getState().history.map(({ sql }) => sql)
  await connectSaved('a')
  setCanvasMode('history')
  await vi.waitFor(() => expect(listed()).toEqual(['on a']))
  await connectSaved('b')
  await vi.waitFor(() => expect(listed()).toEqual(['on b']))
  await loadHistory({ connectionId: 'b' })
  await connectSaved('a')
  expect(listed()).toEqual(['on b'])
})
