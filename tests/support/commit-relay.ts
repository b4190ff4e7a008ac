// Stands between a client and a server, and loses the answer to a COMMIT that the server did get, or the
// COMMIT itself.
import { once } from 'node:events'
import { connect, createServer, type AddressInfo } from 'node:net'

export async function startCommitRelay(server: { host: string; port: number }) {
  let lost: 'answer' | 'commit' | undefined
  let awaited: string | undefined // what is sent before that COMMIT
  const listener = createServer((near) => {
    const far = connect(server.port, server.host)
    for (const socket of [near, far]) socket.on('error', () => {})
    far.pipe(near)
    near.on('close', () => far.end())
    let isAside = false // PostgreSQL's side reads end with a COMMIT, too
    near.on('data', (chunk) => {
      const text = chunk.toString('latin1')
      isAside ||= text.includes('ketrel-aux')
      if (awaited && text.includes(awaited)) awaited = undefined
      if (lost && !awaited && !isAside && /\bCOMMIT\b|autocommit = 1/.test(text)) {
        if (lost === 'commit') near.destroy()
        else {
          far.unpipe(near)
          far.once('data', () => near.destroy()).resume()
        }
        const isDelivered = lost === 'answer'
        lost = undefined
        if (!isDelivered) return
      }
      far.write(chunk)
    })
  })
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  return {
    address: { host: '127.0.0.1', port: (listener.address() as AddressInfo).port },
    /** With `after`, the first COMMIT once that text was sent. */
    loseNextCommit(what: 'answer' | 'commit' = 'answer', after?: string) {
      lost = what
      awaited = after
    },
    stop: () => void listener.close(),
  }
}
