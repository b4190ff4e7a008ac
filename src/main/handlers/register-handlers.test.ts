import { expect, test, vi } from 'vitest'
import type { PageSender, RequestHandler } from '../../desktop/desktop-shell'
import { registerHandlers } from './register-handlers'

test('only our own page is answered, and every request is', async () => {
  const table = new Map<string, RequestHandler>()
  const minimize = vi.fn()
  registerHandlers(
    { handle: (channel, handler) => void table.set(channel, handler), on: () => {} },
    { 'ketrel:window:minimize': minimize },
    (url) => url === 'app',
  )
  const ask = (url: string, channel: string) => table.get(channel)?.({ url } as PageSender)

  await ask('app', 'ketrel:window:minimize')
  expect(minimize).toHaveBeenCalledOnce()
  await expect(ask('https://evil.example', 'ketrel:window:minimize')).rejects.toThrow(
    'IPC ketrel:window:minimize refused: untrusted sender',
  )
  expect(minimize).toHaveBeenCalledOnce()
  await expect(ask('app', 'ketrel:mcp:token')).rejects.toThrow('not available yet')
})
