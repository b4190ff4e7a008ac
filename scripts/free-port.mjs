// A port that nobody listens on, for a server that has to be told its port beforehand. It lies below those that
// the system hands out: until the server starts, any connection of another program could be given one of them.
import { once } from 'node:events'
import { createServer } from 'node:net'

const FIRST = 11_000
const LAST = 32_000

/** @type {Set<number>} */
const given = new Set()

/** @returns {Promise<number>} */
export async function freePort() {
  for (;;) {
    const port = FIRST + Math.floor(Math.random() * (LAST - FIRST))
    if (given.has(port)) continue
    given.add(port)
    const server = createServer().listen(port, '127.0.0.1')
    try {
      await once(server, 'listening')
    } catch (error) {
      if (/** @type {NodeJS.ErrnoException} */ (error).code === 'EADDRINUSE') continue
      throw error // where nobody may listen at all, no other port would do
    }
    server.close()
    await once(server, 'close')
    return port
  }
}
