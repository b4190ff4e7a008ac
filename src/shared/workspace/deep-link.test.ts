import { expect, test } from 'vitest'
import { parseDeepLink } from './deep-link'

const url = encodeURIComponent('postgres://app:p%40ss@db1/sales')

test('a link proposes a connection or a folder', () => {
  const connect = {
    engine: 'postgres',
    host: 'db1',
    port: 5432,
    database: 'sales',
    password: 'p@ss',
  }
  expect(parseDeepLink(`KETREL://CONNECT?url=${url}&name=%20Sales%20&readonly=YES`)).toEqual({
    kind: 'connect',
    prefill: {
      ...connect,
      user: 'app',
      name: 'Sales',
      ssl: true,
      tls: { mode: 'prefer' },
      readOnly: true,
    },
  })
  expect(parseDeepLink(`ketrel://connect/?url=${url}`)).toMatchObject({
    prefill: { name: 'db1', readOnly: false },
  })
  const folder = { kind: 'workspace', path: 'C:\\work' }
  expect(parseDeepLink('ketrel://open?workspace=C:%5Cwork')).toEqual(folder)
})

test.each([
  ['https://example.org', 'Not a ketrel:// link'],
  [`ketrel://connect?url=${url}&name=${'x'.repeat(4_096)}`, 'The link is too long'],
  ['ketrel://open?workspace=/a\0', 'The link is malformed'],
  ['ketrel://[', 'The link is malformed'],
  ['ketrel://connect', 'The link has no connection url'],
  ['ketrel://connect?url=sqlite%3A%2F%2F%2Fa', 'Unsupported URL scheme "sqlite://"'],
  ['ketrel://open', 'The link names no workspace folder'],
  ['ketrel://open?workspace=team', 'The workspace path must be absolute'],
  ['ketrel://Sync', 'Unknown link action "sync"'],
])('%s is refused: %s', (link, message) => {
  expect(parseDeepLink(link)).toEqual({ kind: 'invalid', message })
})
