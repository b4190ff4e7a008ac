/*
 * Checks what the parser makes of a connection's host field: first the forms it accepts with their
 * endpoints, then the lists and addresses it must refuse.
 */
import { expect, test } from 'vitest'
import { parseRedisEndpoint, type Endpoint } from './endpoint'

/**
 * Stored login, which counts only when the field brings none. In the row with `100%@` the user is
 * therefore undefined and not `stored`.
 */
const login = { sentinelUser: 'stored', sentinelPassword: 'secret' }

test.each<[string, Endpoint]>([
  [' db1 ', { kind: 'tcp', address: { host: 'db1', port: 6380 } }],
  ['unix:///run/redis.sock', { kind: 'socket', path: '/run/redis.sock' }],
  ['unix:/run/redis.sock', { kind: 'socket', path: '/run/redis.sock' }],
  ['/run/redis.sock', { kind: 'socket', path: '/run/redis.sock' }],
  [
    'CLUSTER://a:7000, b,[::1]:7001,[::2]',
    {
      kind: 'cluster',
      nodes: [
        { host: 'a', port: 7000 },
        { host: 'b', port: 6380 },
        { host: '::1', port: 7001 },
        { host: '::2', port: 6380 },
      ],
    },
  ],
  ['sentinel://h1,h2:26380/my%2Fmaster', sentinel('stored', 'secret')],
  ['sentinel://a%40b:c%3Ad@h1,h2:26380/my%2Fmaster', sentinel('a@b', 'c:d')],
  ['sentinel://100%@h1,h2:26380/my%2Fmaster', sentinel(undefined, '100%')],
])('%s', (field, endpoint) => {
  // The port 6380 differs from the usual one, which shows that nodes without a port take it, while
  // sentinels fall back to 26379.
  expect(parseRedisEndpoint(field, 6380, login)).toEqual(endpoint)
})

/**
 * The rows with sentinels differ only in their login, so the rest of the expected endpoint is
 * built here.
 */
function sentinel(user: string | undefined, password: string): Endpoint {
  const sentinels = [
    { host: 'h1', port: 26379 },
    { host: 'h2', port: 26380 },
  ]
  return { kind: 'sentinel', sentinels, master: 'my/master', user, password }
}

test.each([
  ['sentinel://h1', 'must look like'],
  ['sentinel://,/main', 'at least one host'],
  ['cluster://,', 'at least one node'],
])('%s is refused', (field, reason) => {
  // A lone comma passes the pattern of the address but leaves an empty list of hosts.
  expect(() => parseRedisEndpoint(field, 6380)).toThrow(reason)
})
