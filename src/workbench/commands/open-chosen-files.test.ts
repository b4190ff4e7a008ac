/*
 * Checks that scripts chosen without a connection are held back, open in their order after
 * connecting, and are saved to the file they came from. A fake `openPickedFile` supplies the
 * files, and its `write` records what is saved.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

test('scripts wait until the user is connected, and a save goes to their own file', async () => {
  const { session } = await openSessionStore()
  const write = vi.fn(async () => {})
  Object.assign(window, {
    openPickedFile: ({ id, name }: { id: number; name: string }) => ({
      name,
      getFile: async () => new File([`select ${id}`], name),
      createWritable: async () => ({ write, close: async () => {} }),
    }),
  })
  // Loading this module subscribes it to the session, which is how connecting opens the waiting
  // scripts.
  const { openChosenFiles } = await import('./open-chosen-files')
  const { saveActiveSqlTab } = await import('./sql-file-commands')
  const scripts = [
    { id: 1, name: 'one.sql' },
    { id: 2, name: 'two.sql' },
  ]
  const titles = () => session.getState().tabs.map(({ title }) => title)
  await openChosenFiles({ kind: 'files', data: { files: [], problems: [] }, scripts })
  expect(titles()).not.toContain('one.sql')

  await session.getState().connectSaved('a')
  // Connecting does not wait for the scripts to open, so the test polls for their tabs.
  await vi.waitFor(() => expect(titles().slice(-2)).toEqual(['one.sql', 'two.sql']))
  session.getState().setSql('select 3')
  await saveActiveSqlTab()
  expect(write).toHaveBeenCalledWith('select 3')
})
