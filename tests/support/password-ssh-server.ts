// An SSH server that lets one in by password and forwards connections. The real sshd of the tests cannot:
// it would need an account of the machine. With `inside`, every address behind it is that server.
import { readFileSync } from 'node:fs'
import { connect, type AddressInfo } from 'node:net'
import { join } from 'node:path'
import { pipeline } from 'node:stream'
import { Server } from 'ssh2'
import { atEnd } from './at-end'
import { servers } from './servers'

export async function startPasswordSshServer(inside?: { host: string; port: number }) {
  const password = 'through-the-tunnel'
  const hostKey = readFileSync(join(servers.ssh.privateKeyFile, '../host_key'))
  const server = new Server({ hostKeys: [hostKey] }, (client) => {
    client.on('error', () => {})
    client.on('authentication', (login) => {
      if (login.method === 'password' && login.password === password) login.accept()
      else login.reject(['password'])
    })
    client.on('tcpip', (accept, _reject, { destIP, destPort }) => {
      const channel = accept()
      const { host, port } = inside ?? { host: destIP, port: destPort }
      pipeline(channel, connect(port, host), channel, () => {})
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  atEnd(() => void server.close())
  return { address: `me@127.0.0.1:${(server.address() as AddressInfo).port}`, password }
}
