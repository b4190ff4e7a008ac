// Stands between a client and a server, so that a test can cut their connection as a bad network does.
import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import { Duplex, PassThrough, Writable } from 'node:stream'
import { freePort } from '../../scripts/free-port.mjs'

export interface Relay {
  readonly port: number // on 127.0.0.1
  /** Nothing gets through any more, and neither side is told. Waits until the client sends something. */
  stall(): Promise<void>
  cut(): void
  stop(): void
  /** How often a client has said something after an answer had reached it, on all connections together. */
  readonly roundTrips: number
}

/**
 * Starts a relay. With the port of a stopped one, it takes its place. `delayMs` delays everything in each
 * direction, as on the way to a distant server.
 */
export async function startRelay(
  server: { host: string; port: number },
  port = 0,
  { delayMs = 0 } = {},
): Promise<Relay> {
  const sockets = new Set<Socket>()
  const clients = new Set<Socket>()
  let roundTrips = 0
  const listener = createServer((client) => {
    clients.add(client)
    let answeredBytes = 0
    client.on('data', () => {
      if (client.bytesWritten === answeredBytes) return
      answeredBytes = client.bytesWritten
      roundTrips++
    })
    client.on('close', () => clients.delete(client))
    const onward = connect(server.port, server.host)
    for (const socket of [client, onward]) {
      sockets.add(socket)
      socket.on('error', () => {}).on('close', () => sockets.delete(socket))
    }
    if (delayMs === 0) client.pipe(onward).pipe(client)
    else client.pipe(delayed(delayMs)).pipe(onward).pipe(delayed(delayMs)).pipe(client)
  })
  await once(listener.listen(port || (await freePort()), '127.0.0.1'), 'listening')
  const cut = () => {
    for (const socket of sockets) socket.destroy()
  }
  return {
    port: (listener.address() as AddressInfo).port,
    async stall() {
      for (const socket of sockets) socket.unpipe()
      await Promise.race([...clients].map((client) => once(client.resume(), 'data')))
    },
    cut,
    stop() {
      listener.close()
      cut()
    },
    get roundTrips() {
      return roundTrips
    },
  }
}

function delayed(delayMs: number): Duplex {
  const later = new PassThrough()
  const earlier = new Writable({
    write(chunk, _encoding, done) {
      setTimeout(() => later.write(chunk), delayMs)
      done()
    },
    final(done) {
      setTimeout(() => later.end(), delayMs)
      done()
    },
  })
  return Duplex.from({ writable: earlier, readable: later })
}
