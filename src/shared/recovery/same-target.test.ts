import { expect, test } from 'vitest'
import { sameConnection, withTunnel } from './same-target'

const config = { id: 'a', engine: 'postgres', host: 'localhost', port: 5432, user: 'me' }
const shop = { ...config, database: 'shop' }
const ssh = { host: 'jump', port: 22, user: 'me', privateKeyPath: '/keys/old' }
const opened = withTunnel(shop, { connectionSsh: { a: ssh } })

test.each([
  ['another key file of the SSH server', shop, { ...ssh, privateKeyPath: '/keys/new' }, true],
  ['its name in capitals', shop, { ...ssh, host: 'JUMP' }, true],
  ['another name of the connection', { ...shop, name: 'Shop' }, ssh, true],
  ['another SSH server', shop, { ...ssh, host: 'other' }, false],
  ['no SSH server any more', shop, undefined, false],
  ['another database', { ...shop, database: 'payroll' }, ssh, false],
  ['another connection', { ...shop, id: 'b' }, ssh, false],
])('%s', (_, changed, tunnel, isSame) => {
  const connectionSsh: Record<string, typeof ssh> = tunnel ? { a: tunnel, b: tunnel } : {}
  expect(sameConnection(opened, withTunnel(changed, { connectionSsh }))).toBe(isSame)
})
