// Opens a TCP connection in the way that database clients do.

import { connect, type Socket } from 'node:net'
import type { ServerAddress } from './known-host-keys'

const CONNECT_TIMEOUT_MS = 10_000

export function openSocket(
  { host, port, connectTimeoutSeconds }: ServerAddress & { connectTimeoutSeconds?: number },
  signal?: AbortSignal,
): Promise<Socket> {
  return new Promise((resolve, reject) => {
    const socket = connect({ host, port, noDelay: true, ...(signal && { signal }) })
    // A missing timeout and 0 both mean 10 seconds; 5 gives 5,000 ms.
    const allowedMs = connectTimeoutSeconds ? connectTimeoutSeconds * 1_000 : CONNECT_TIMEOUT_MS
    // Destroying the socket with an error emits “error”, so the handler below does the rejecting.
    // The code is the one that the system uses for a timeout, and the diagnoses recognise it.
    const deadline = setTimeout(() => {
      const code = 'ETIMEDOUT'
      socket.destroy(Object.assign(new Error(`connect ${code} ${host}:${port}`), { code }))
    }, allowedMs)
    socket.once('error', (error) => {
      clearTimeout(deadline)
      reject(error)
    })
    socket.once('connect', () => {
      clearTimeout(deadline)
      resolve(socket)
    })
  })
}
