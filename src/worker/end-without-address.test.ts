/*
 * Opens a real connection on the loopback address, then takes that address off the list of network
 * interfaces to see after how many looks the socket is destroyed. Only the interval is faked: a
 * look happens every 5 seconds of advanced time, while the sockets work in real time.
 */
import { once } from 'node:events'
import { connect, createServer, type AddressInfo } from 'node:net'
import { networkInterfaces } from 'node:os'
import { expect, onTestFinished, test, vi } from 'vitest'
import { endWithoutAddress } from './end-without-address'

vi.mock('node:os', async (original) => {
  const os: typeof import('node:os') = await original()
  return { ...os, networkInterfaces: vi.fn(os.networkInterfaces) }
})

test('a connection ends when its own address stays away, and not when that comes back', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const server = createServer().listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const socket = connect((server.address() as AddressInfo).port, '127.0.0.1')
  endWithoutAddress(socket)
  await once(socket, 'connect')

  const found = vi.mocked(networkInterfaces)
  const real = found.getMockImplementation()!
  // Three misses, then a look that finds the address and sets the count back to zero.
  found.mockReturnValue({})
  vi.advanceTimersByTime(15_000)
  found.mockImplementation(real)
  vi.advanceTimersByTime(5_000)
  found.mockImplementation(() => {
    throw new Error('uv_interface_addresses returned EMFILE')
  })
  // Four looks that fail count as no misses, so the next 15 seconds make three and only the last 5
  // bring the fourth.
  vi.advanceTimersByTime(20_000)
  found.mockReturnValue({})
  vi.advanceTimersByTime(15_000)
  expect(socket.destroyed).toBe(false)
  vi.advanceTimersByTime(5_000)
  expect(socket.destroyed).toBe(true)
  await expect(once(socket, 'close')).rejects.toMatchObject({ code: 'ETIMEDOUT' })
})
