import { expect, test } from 'vitest'
import { reachesAnnouncedNodes } from './announced-nodes'

test.each([
  ['db1', ['10.0.0.1:7000'], true],
  ['127.0.0.1', ['127.0.0.1:7000', '127.0.0.1:7001'], true],
  ['localhost', ['10.0.0.1:7000'], false], // a tunnel with the same port
  ['127.0.0.1', ['127.0.0.1:7001'], false], // a tunnel to a machine with a cluster of its own
  ['::1', [], false],
])('from %s:7000 to %o: %s', (host, announced, reached) => {
  const nodes = announced.map((address) => {
    const [host = '', port] = address.split(':')
    return { host, port: Number(port) }
  })
  expect(reachesAnnouncedNodes({ host, port: 7000 }, nodes)).toBe(reached)
})
