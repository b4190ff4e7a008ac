import { once } from 'node:events'
import { createServer } from 'node:net'
import { expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { freePort } from '../../../scripts/free-port.mjs'
import { decodeFrame, encodeFrame, type Frame, type PageFrame } from '../../shared/bridge/wire'
import { newFilesPlace, type FilesPlace } from './files-place'
import { PageSocket } from './page-socket'

const origin = 'https://ketrel.invalid'

async function openSocket(place?: FilesPlace) {
  const told: unknown[] = []
  const socket = await PageSocket.open(
    origin,
    {
      request: async (channel, args) => {
        if (channel === 'fail') throw new Error('The server refused.')
        return args
      },
      oneWay: (channel, args) => told.push([channel, args]),
      file: async () => ({ status: 404, headers: {}, body: new Uint8Array() }),
    },
    place,
  )
  return { socket, told }
}

function connect(url: string, first: PageFrame, options = {}) {
  const page = new WebSocket(url, { origin, ...options })
  const heard: Frame[] = []
  page.on('open', () => page.send(encodeFrame(first)))
  page.on('message', (bytes: Buffer) => heard.push(decodeFrame(bytes)))
  const refused = new Promise<string>((resolve) => {
    page.on('error', () => resolve('refused'))
    page.on('close', () => resolve('refused'))
  })
  return { page, heard, refused }
}

test('only the page that was just loaded is let in, and only once', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  const { socket } = await openSocket()
  const hello = { kind: 'hello', token: socket.token } as const
  expect(await connect(socket.url, hello).refused).toBe('refused') // no page was loaded yet
  const earlier = socket.url + socket.expectPage()
  const url = socket.url + socket.expectPage()
  const strangers = [
    connect(url, hello, { origin: 'https://example.com' }),
    connect(url, hello, { headers: { Host: 'rebound.example.com' } }),
    connect(url, { kind: 'hello', token: 'guessed' }),
    connect(url, { kind: 'request', id: 1, channel: 'secret', args: [] }),
    connect(earlier, hello), // the page was reloaded before it could speak
  ]
  for (const { refused, heard } of strangers) {
    expect(await refused).toBe('refused')
    expect(heard).toEqual([])
  }
  const { page, heard } = connect(url, hello)
  socket.push('first', [])
  await vi.waitFor(() => expect(heard).toHaveLength(1))
  expect(await connect(url, hello).refused).toBe('refused')
  expect(page.readyState).toBe(WebSocket.OPEN)
  expect(warn).toHaveBeenCalled()
})

test('a stranger cannot make us keep a large message before the token is checked', async () => {
  const { socket } = await openSocket()
  const url = socket.url + socket.expectPage()
  const stranger = new WebSocket(url, { origin })
  await once(stranger, 'open')
  const since = performance.now()
  stranger.on('error', () => {})
  stranger.send(Buffer.alloc(1024 ** 2), { fin: false }) // and the rest never comes
  await once(stranger, 'close')
  expect(performance.now() - since).toBeLessThan(8_000) // silence alone is borne for 10 s

  const { page, heard } = connect(url, { kind: 'hello', token: socket.token })
  await once(page, 'open')
  const args = ['x'.repeat(1024 ** 2)]
  page.send(encodeFrame({ kind: 'request', id: 1, channel: 'echo', args }))
  await vi.waitFor(() => expect(heard).toEqual([{ kind: 'answer', id: 1, value: args }]))
})

test('answers, failures and pushes reach the page, those from before it connected too', async () => {
  const { socket, told } = await openSocket()
  socket.push('lost', []) // no page, no reader
  const url = socket.url + socket.expectPage()
  socket.push('early', [1])
  const { page, heard } = connect(url, { kind: 'hello', token: socket.token })
  await vi.waitFor(() => expect(heard).toHaveLength(1))
  const args = [new Date(5), 2n ** 70n, NaN, undefined, { absent: undefined }]
  page.send(encodeFrame({ kind: 'oneWay', channel: 'note', args }))
  page.send(encodeFrame({ kind: 'request', id: 1, channel: 'echo', args }))
  page.send(encodeFrame({ kind: 'request', id: 2, channel: 'fail', args: [] }))
  await vi.waitFor(() => expect(heard).toHaveLength(3))
  expect(told).toEqual([['note', args]])
  expect(heard).toEqual([
    { kind: 'push', channel: 'early', payload: [1] },
    { kind: 'answer', id: 1, value: args },
    { kind: 'failure', id: 2, message: 'The server refused.' },
  ])
})

test('the files are where they were last time, unless another program has taken the port', async () => {
  const other = createServer()
  const place = { ...newFilesPlace(), port: await freePort() }
  await once(other.listen(place.port, '127.0.0.1'), 'listening')
  const { socket: elsewhere } = await openSocket(place)
  expect(elsewhere.place.port).not.toBe(place.port)
  expect(elsewhere.filesUrl).toBe(`http://127.0.0.1:${elsewhere.place.port}${place.path}`)

  await once(other.close(), 'close')
  expect((await openSocket(place)).socket.place).toEqual(place)
})
