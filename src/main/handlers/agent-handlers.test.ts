/*
 * Drives the handler that chooses an agent's program, with a test store for the settings, a mocked
 * open dialog and real files in the store's folder. Each call queues one dialog answer and then
 * sends the request. The steps build on each other: the first valid choice is saved, the refusals
 * and the canceled dialog must all report that same path, and the reset at the end clears it.
 */
import { symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openTestStore } from '../../../tests/support/store'
import type { PageSender } from '../../desktop/desktop-shell'
import type { AppContext } from '../app-context'
import { agentHandlers } from './agent-handlers'

test('only a program of the right name is taken, and a refused one changes nothing', async () => {
  const { settings, file } = openTestStore()
  const folder = dirname(file)
  const chooseOpen = vi.fn(async (): Promise<string[]> => [])
  const shell = { dialogs: { chooseOpen }, facts: { dataFolder: folder } }
  const handle = agentHandlers({ settings, shell } as unknown as AppContext)
  const choose = (name?: string, reset?: boolean) => {
    // An empty list stands for a dialog that the user canceled.
    chooseOpen.mockResolvedValueOnce(name === undefined ? [] : [join(folder, name)])
    const request = { provider: 'codex', reset } as const
    return handle['ketrel:ai:cli-choose-path']({} as PageSender, request)
  }

  for (const name of ['codex.js', 'codex.bat']) writeFileSync(join(folder, name), '')
  symlinkSync(join(folder, 'codex.js'), join(folder, 'codex')) // as npm installs it
  const path = join(folder, 'codex')
  // The saved path is that of the link, not of codex.js behind it, whose name would be refused.
  await expect(choose('codex')).resolves.toEqual({ path })
  await expect(choose()).resolves.toEqual({ path })
  const named = expect.stringContaining('must be called codex')
  await expect(choose('codex.bat')).resolves.toEqual({ path, error: named })
  const unread = 'That file could not be read.'
  await expect(choose('gone/codex')).resolves.toEqual({ path, error: unread })
  // The folder itself can be read but is not a file, while gone/codex above fails already in stat.
  // Both give the same message.
  await expect(choose('.')).resolves.toEqual({ path, error: unread })
  expect(settings.read().aiCodexPath).toBe(path)
  await expect(choose(undefined, true)).resolves.toEqual({ path: '' })
  expect(settings.read().aiCodexPath).toBe('')
})
