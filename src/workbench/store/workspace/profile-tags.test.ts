import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

const id = 'ws:0123456789ab:shop'
const tagged = (tag?: string) =>
  ({ id: '0123456789ab', profiles: [{ id: 'shop', ...(tag && { tag }) }] }) as never

test('a tag follows the shared file until the user chooses another', async () => {
  const { session } = await openSessionStore()
  const { followProfileTag } = await import('./profile-tags')
  const shown = () => session.getState().settings.connectionTags[id]
  const seen: unknown[] = []
  for (const tag of ['dev', undefined, 'staging', 'prod']) {
    await followProfileTag(tagged(tag), id)
    seen.push(shown())
  }
  expect(seen).toEqual(['dev', undefined, 'staging', 'prod'])

  await session.getState().setConnectionTag(id, 'local')
  await followProfileTag(tagged('staging'), id)
  expect(shown()).toBe('local')
})
