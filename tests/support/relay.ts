// Stands between a client and a server, so that a test can cut their connection as a bad network does.
import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import { Duplex, PassThrough, Writable } from 'node:stream'
import { freePort } from '../../scripts/free-port.mjs'

export interface Relay {
  readonly port: number // on 127.0.0.1
  /** Nothing gets through any more, and neither side is told. Waits until a client sends something. */
  stall(): Promise<void>
  /** Ends the stall. What was sent meanwhile arrives now. */
  goOn(): void
  /** The open connections fall silent for good, as when a VPN changes. New ones work. */
  abandon(): void
  cut(): void
  stop(): void
  /** How often a client has said something after an answer had reached it, on all connections together. */
  readonly roundTrips: number
  /**
   * The most that any single connection has made, its opening included, until the text came that is waited for: what the
   * user has waited for.
   */
  readonly roundTripsOfOne: number
}

/**
 * Starts a relay. With the port of a stopped one, it takes its place. `delayMs` delays everything in each
 * direction, as on the way to a distant server, and each connection carries no more than `bytesPerSecond`. The
 * round trips of one connection count until the server says the text `until`.
 */
export async function startRelay(
  server: { host: string; port: number },
  port = 0,
  { delayMs = 0, bytesPerSecond = Infinity, until = '' } = {},
): Promise<Relay> {
  const sockets = new Set<Socket>()
  let roundTrips = 0
  let roundTripsOfOne = 0
  let isOver = false
  let hasHeard = () => {}
  let stalled: Promise<void> | undefined
  let goOn = () => {}
  let era = 0
  const never = new Promise<void>(() => {})
  const listener = createServer((client) => {
    const openedIn = era
    let answeredBytes = 0
    let ownTrips = 1
    client.on('data', () => {
      hasHeard()
      if (ownTrips > 1 && client.bytesWritten === answeredBytes) return
      if (client.bytesWritten > answeredBytes) roundTrips++
      answeredBytes = client.bytesWritten
      ownTrips++
      if (!isOver) roundTripsOfOne = Math.max(roundTripsOfOne, ownTrips)
    })
    const onward = connect(server.port, server.host)
    if (until) onward.on('data', (said: Buffer) => (isOver ||= said.includes(until)))
    for (const socket of [client, onward]) {
      sockets.add(socket)
      socket.on('error', () => {}).on('close', () => sockets.delete(socket))
    }
    const line = () => delayed(delayMs, bytesPerSecond, () => (openedIn < era ? never : stalled))
    client.pipe(line()).pipe(onward).pipe(line()).pipe(client)
  })
  await once(listener.listen(port || (await freePort()), '127.0.0.1'), 'listening')
  const cut = () => {
    for (const socket of sockets) socket.destroy()
  }
  return {
    port: (listener.address() as AddressInfo).port,
    stall() {
      stalled ??= new Promise((resolve) => (goOn = resolve))
      return new Promise((resolve) => (hasHeard = resolve))
    },
    goOn() {
      stalled = undefined
      goOn()
    },
    abandon() {
      era++
    },
    cut,
    stop() {
      listener.close()
      cut()
    },
    get roundTrips() {
      return roundTrips
    },
    get roundTripsOfOne() {
      return roundTripsOfOne
    },
  }
}

function delayed(
  delayMs: number,
  bytesPerSecond: number,
  stalled: () => Promise<void> | undefined,
): Duplex {
  const later = new PassThrough()
  const arrive = async (deliver: () => void) => {
    if (delayMs > 0) await new Promise((resolve) => setTimeout(resolve, delayMs))
    while (stalled()) await stalled()
    deliver()
  }
  const earlier = new Writable({
    write(chunk: Buffer, _encoding, done) {
      void arrive(() => later.write(chunk))
      if (bytesPerSecond === Infinity) done()
      else setTimeout(done, (chunk.length / bytesPerSecond) * 1_000)
    },
    final(done) {
      void arrive(() => later.end())
      done()
    },
  })
  return Duplex.from({ writable: earlier, readable: later })
}
