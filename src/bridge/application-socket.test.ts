import { WebSocket as NodeSocket } from 'ws'
import { afterEach, expect, test } from 'vitest'
import { startStandInApplication, type FrameReader } from '../../tests/support/stand-in-application'
import { sendListsAhead } from '../shared/bridge/lists-ahead'
import { ApplicationSocket } from './application-socket'

let application: Awaited<ReturnType<typeof startStandInApplication>>
afterEach(() => application.stop())

async function connect(
  onFrame: FrameReader,
  onPush = (_channel: string, _payload: unknown[]) => {},
) {
  application = await startStandInApplication(onFrame)
  const socket = new NodeSocket(application.socketUrl) as unknown as WebSocket
  return new ApplicationSocket(socket, 'secret', onPush)
}

test('what is asked before the socket opens waits behind the token, as it was when asked', async () => {
  const socket = await connect((frame, answer) => {
    if (frame.kind === 'request') answer({ kind: 'answer', id: frame.id, value: frame.args })
  })
  // Values that plain JSON would lose or refuse: a date, an integer beyond 64 bits, undefined and
  // NaN.
  const record = { at: new Date(5), big: 2n ** 70n, none: undefined, not: Number.NaN }
  socket.tell('note', [1])
  const echo = socket.call('echo', [record, undefined, null])
  // The arguments were encoded inside `call`, so this later change must not reach the application:
  // the echo still holds `new Date(5)`.
  record.at = new Date(6)
  expect(await echo).toStrictEqual([{ ...record, at: new Date(5) }, undefined, null])
  expect(application.frames).toMatchObject([
    { kind: 'hello', token: 'secret' },
    { kind: 'oneWay', channel: 'note' },
    { kind: 'request', channel: 'echo' },
  ])
})

test('each answer and each failure reaches its own call, in whatever order they come', async () => {
  const asked: number[] = []
  const socket = await connect((frame, answer) => {
    if (frame.kind !== 'request') return
    asked.push(frame.id)
    // Holds all answers back until the third request is in, then settles them as third, second,
    // first.
    if (asked.length < 3) return
    answer({ kind: 'answer', id: asked[2]!, value: 'third' })
    answer({ kind: 'failure', id: asked[1]!, message: 'no such table' })
    answer({ kind: 'answer', id: asked[0]!, value: undefined })
  })
  const calls = ['a', 'b', 'c'].map((channel) => socket.call(channel, []))
  expect(await Promise.allSettled(calls)).toMatchObject([
    { status: 'fulfilled', value: undefined },
    { status: 'rejected', reason: { message: 'no such table' } },
    { status: 'fulfilled', value: 'third' },
  ])
})

test('the long lists of an answer, which are sent ahead, are in their places', async () => {
  const schema = {
    name: 'shop',
    tables: Array.from({ length: 12_345 }, (_, id) => ({ id })),
    columns: Array.from({ length: 6_000 }, (_, id) => id),
    types: ['mood'],
  }
  const socket = await connect((frame, answer) => {
    if (frame.kind !== 'request') return
    const { id } = frame
    // The lists go out under the request's id, and before the answer, which ends the wait for that
    // id.
    const value = sendListsAhead(schema, (field, items) =>
      answer({ kind: 'itemsAhead', id, field, items }),
    )
    answer({ kind: 'answer', id, value })
  })
  expect(await socket.call('schema', [])).toEqual(schema)
})

test('a lost socket ends what waits and what is asked later', async () => {
  const socket = await connect((frame) => {
    if (frame.kind === 'request') application.loseConnection()
  })
  const lost = 'This window lost its connection to the application'
  // The first call was already sent and is rejected by the close event; the second finds the
  // socket closed and is refused at once.
  await expect(socket.call('a', [])).rejects.toThrow(lost)
  await expect(socket.call('b', [])).rejects.toThrow(lost)
})
