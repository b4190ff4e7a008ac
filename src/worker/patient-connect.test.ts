/*
 * Connects a worker to test servers through a small TCP relay that swallows what the server sends
 * after a set number of chunks. Each engine makes three connects on one worker: the first is
 * cancelled once the relay is mute, the second is left to run into its time limit, and the third
 * goes straight to a working server. The relays stay open until all tests are done.
 */
import { once } from 'node:events'
import { connect, createServer, type AddressInfo } from 'node:net'
import { afterAll, expect, test } from 'vitest'
import { servers } from '../../tests/support/servers'
import { postgresConfig, startWorker } from '../../tests/support/worker'

const { postgres15, mariadb, redis, clickhouse } = servers
const stops: (() => void)[] = []
afterAll(() => stops.forEach((stop) => stop()))

/** A way to the server on which it falls silent after so many answers; `muted` resolves when it does. */
async function mutedAfter(answers: number, server: { host: string; port: number }) {
  let mute = () => {}
  const muted = new Promise<void>((resolve) => (mute = resolve))
  // Each client gets its own way onward and its own count, so the second connect hears the same
  // number of answers as the first.
  const listener = createServer((client) => {
    const onward = connect(server.port, server.host)
    // A socket error that nobody listens for would end the test process, and connects are broken
    // off here on purpose.
    for (const socket of [client, onward]) socket.on('error', () => {})
    client.on('data', (data) => onward.write(data)).on('close', () => onward.destroy())
    let heard = 0
    // Counts chunks of data, not messages. With 2, the first two pass and the third is dropped and
    // resolves `muted`. With 0, the very first is dropped.
    onward.on('data', (data) => (heard++ < answers ? client.write(data) : mute()))
  })
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  stops.push(() => listener.close())
  return { address: { host: '127.0.0.1', port: (listener.address() as AddressInfo).port }, muted }
}

// OpenSearch is pointed at the ClickHouse server: no answer gets through anyway, it only has to
// send something that turns the relay mute.
test.concurrent.each([
  ['clickhouse', 0, clickhouse],
  ['opensearch', 0, clickhouse],
  ['postgres', 3, postgres15], // behind the login, as the next two
  ['mysql', 2, mariadb],
  ['redis', 2, redis],
] as const)(
  'a connect to %s ends when the server stays silent, and at once when it is given up',
  async (engine, answers, server) => {
    const worker = await startWorker()
    try {
      const { address, muted } = await mutedAfter(answers, server)
      const database = engine === 'postgres' ? 'postgres' : ''
      const user = server.user
      const config = postgresConfig('postgres15', database, { engine, ...address, user })

      const givenUp = worker.ask('connect', { config })
      // Set up before the waiting, so that the rejection already has a handler when it comes.
      const failure = expect(givenUp).rejects.toThrow('The connect was cancelled.') // and not that it was silent
      await muted
      await worker.ask('connectCancel', {})
      await failure

      // Nobody cancels this one, so it must end by itself.
      await expect(worker.ask('connect', { config })).rejects.toThrow(/answer|timed out/)
      // And the next one is not held up.
      await worker.ask('connect', { config: postgresConfig('postgres15', 'postgres') })
    } finally {
      await worker.stop()
    }
  },
)
