// Stands between a client and a server, and loses the answer to a COMMIT that the server did get.
import { once } from 'node:events'
import { connect, createServer, type AddressInfo } from 'node:net'

export async function startCommitRelay(server: { host: string; port: number }) {
  let losesCommit = false
  const listener = createServer((near) => {
    const far = connect(server.port, server.host)
    for (const socket of [near, far]) socket.on('error', () => {})
    far.pipe(near)
    near.on('close', () => far.end())
    near.on('data', (chunk) => {
      if (losesCommit && /\bCOMMIT\b/.test(chunk.toString('latin1'))) {
        losesCommit = false
        far.unpipe(near)
        far.once('data', () => near.destroy()).resume()
      }
      far.write(chunk)
    })
  })
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  return {
    address: { host: '127.0.0.1', port: (listener.address() as AddressInfo).port },
    loseNextCommit: () => void (losesCommit = true),
    stop: () => void listener.close(),
  }
}
