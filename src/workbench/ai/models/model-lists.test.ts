/*
 * Drives `loadModels` with answers that the test releases by hand, in the order it wants. One
 * store serves all three parts, so each builds on the lists left by the one before.
 */
import { expect, test } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

test('a list stays with its provider, and a late one is dropped', async () => {
  // One resolver per request, in the order of the calls.
  const answers: ((answer: unknown) => void)[] = []
  const { session } = await openSessionStore({
    'ai.listModels': () => new Promise((resolve) => answers.push(resolve)),
  })
  const { loadModels, useModelLists } = await import('./model-lists')
  const listed = (id: string) => ({ models: [{ id }], fetchedAt: 1, source: 'live' })
  const known = () => [...useModelLists.getState().lists]

  const first = loadModels()
  await session.getState().updateSettings({ aiProvider: 'codex' })
  // Asked for under the first provider but answered under Codex, so the list is stored for
  // neither.
  answers[0]!(listed('whose?'))
  await first
  expect(known()).toEqual([])

  const loads = [loadModels(), loadModels({ refresh: true })]
  // The third load answers before the second. When the second comes, its number is no longer the
  // newest and its list is dropped.
  answers[2]!(listed('newer'))
  answers[1]!(listed('older'))
  await Promise.all(loads)
  expect(known()).toMatchObject([['codex', { models: [{ id: 'newer' }] }]])

  const failing = loadModels()
  // Resolving with a rejected promise makes the request itself fail.
  answers[3]!(Promise.reject(new Error('No network')))
  await failing
  // A failure keeps the known models, marks them as cached and adds the error.
  const kept = { models: [{ id: 'newer' }], source: 'cache', error: 'No network' }
  expect(known()).toMatchObject([['codex', kept]])
  expect(useModelLists.getState().isLoading).toBe(false)
})
