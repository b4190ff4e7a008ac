import { fileURLToPath } from 'node:url'
import { expect, test, vi } from 'vitest'
import type { PageSender } from '../../desktop/desktop-shell'
import type { AppContext } from '../app-context'
import { acceptDroppedFiles, dataFileHandlers } from './data-file-handlers'

test('files come from the dialog, or from a drop on the window itself', async () => {
  const script = fileURLToPath(import.meta.url)
  const problem = { files: [], problems: [expect.stringContaining('Unsupported file type')] }
  const chooseOpen = vi.fn(async () => [script])
  let drop = (_sender: PageSender, ..._args: unknown[]) => {}
  const window = {}
  const app = {
    shell: { dialogs: { chooseOpen }, requests: { on: (_: string, then: never) => (drop = then) } },
    mainWindow: { current: window },
    launches: { openFiles: vi.fn() },
  }
  const context = app as unknown as AppContext

  const pick = dataFileHandlers(context)['ketrel:datafile:pick']
  await expect(pick({} as PageSender, 'database')).resolves.toEqual(problem)
  expect(chooseOpen).toHaveBeenCalledWith(expect.objectContaining({ kind: 'file' }))
  chooseOpen.mockResolvedValueOnce([])
  await expect(pick({} as PageSender, undefined as never)).resolves.toBeNull()
  expect(chooseOpen).toHaveBeenLastCalledWith(expect.objectContaining({ kind: 'files' }))

  acceptDroppedFiles(context)
  drop({ window: {} } as PageSender, [script])
  expect(app.launches.openFiles).not.toHaveBeenCalled()
  drop({ window } as PageSender, [script])
  expect(app.launches.openFiles).toHaveBeenCalledExactlyOnceWith([script])
})
