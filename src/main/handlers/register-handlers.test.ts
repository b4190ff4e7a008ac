/*
 * Registers one stub handler with a fake request table, then asks for it as two pages, to show
 * that the sender's URL decides whether the handler runs at all.
 */
import { expect, test, vi } from 'vitest'
import type { PageSender, RequestHandler } from '../../desktop/desktop-shell'
import { registerHandlers, type Handlers } from './register-handlers'

test('only our own page is answered', async () => {
  const table = new Map<string, RequestHandler>()
  const minimize = vi.fn()
  registerHandlers(
    { handle: (channel, handler) => void table.set(channel, handler), on: () => {} },
    { 'ketrel:window:minimize': minimize } as unknown as Required<Handlers>,
    (url) => url === 'app',
  )
  const ask = (url: string, channel: string) => table.get(channel)?.({ url } as PageSender)

  await ask('app', 'ketrel:window:minimize')
  expect(minimize).toHaveBeenCalledOnce()
  await expect(ask('https://evil.example', 'ketrel:window:minimize')).rejects.toThrow(
    'IPC ketrel:window:minimize refused: untrusted sender',
  )
  // Still one call: the refused request failed before it reached the handler.
  expect(minimize).toHaveBeenCalledOnce()
})
