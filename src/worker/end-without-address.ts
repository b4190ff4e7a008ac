// Ends connections that a change of the machine's network has killed: a VPN connects, or another Wi-Fi. The system
// notices that soon only while nothing is on its way. An unanswered statement would wait for a quarter of an hour.

import type { Socket } from 'node:net'
import { networkInterfaces } from 'node:os'

const LOOK_EVERY_MS = 5_000
const MOST_MISSES = 4 // an address often comes back in a moment, and its connections go on

/** Ends the connection once the machine has lost the address that it was opened from. */
export function endWithoutAddress(socket: Socket): void {
  if (socket.connecting || socket.pending) {
    socket.once('connect', () => endWithoutAddress(socket))
    return
  }
  const { localAddress } = socket
  if (!isOurs(localAddress)) return // a socket file, or an address that the system does not list
  let misses = 0
  const watch = setInterval(() => {
    misses = isOurs(localAddress) === false ? misses + 1 : 0
    if (misses < MOST_MISSES) return
    const error = new Error(`This machine no longer has the address ${localAddress}.`)
    socket.destroy(Object.assign(error, { code: 'ETIMEDOUT' }))
  }, LOOK_EVERY_MS).unref()
  socket.once('close', () => clearInterval(watch))
}

/** Undefined when the system does not tell, as in some sandboxes, or while no more files can be opened. */
function isOurs(wanted: string | undefined): boolean | undefined {
  try {
    const addresses = Object.values(networkInterfaces()).flat()
    return addresses.some((found) => found?.address === wanted)
  } catch {
    return undefined
  }
}
