import { expect, test } from 'vitest'
import { parseConnectionUrl } from '../../shared/connections/connection-url'
import { ConnectionConfig } from '../../shared/connections/connection-config'
import {
  formFromConnection,
  newConnectionForm,
  withEngine,
  type ConnectionForm,
  type ConnectionSettings,
} from './connection-form'
import { formatConnectionUrl } from './format-connection-url'
import { filledFromUrl, withAddressRead } from './fill-from-url'
import { formProblems } from './form-problems'
import { connectionFromForm, settingsFromForm } from './read-connection-form'

const noSettings: ConnectionSettings = {
  connectionTags: {},
  connectionSafeMode: {},
  connectionAlwaysSafeRun: {},
  connectionSsh: {},
}
const server = { host: 'db.shop.net', port: 6000, database: 'shop', user: 'app' }
const file = { host: 'local', port: 1, user: '' }
const pem = { mode: 'verify-ca', caFile: '/ca.pem', certFile: '/me.pem', keyFile: '/me.key' }

test.each([
  { engine: 'postgres', ...server, ssl: true, tls: pem, bootstrapSql: 'SET x = 1;', group: 'Shop' },
  { engine: 'mysql', ...server, readOnly: true, connectTimeoutSeconds: 90 },
  { engine: 'clickhouse', ...server, ssl: true, tls: { mode: 'require' } },
  {
    engine: 'redis',
    ...server,
    host: 'sentinel://a,b/main',
    database: '3',
    redis: { sentinelUser: 'watcher' },
  },
  { engine: 'opensearch', ...server, database: '', opensearch: { auth: 'sigv4', nodes: ['b:1'] } },
  { engine: 'sqlite', ...file, database: '/data/shop.db' },
  { engine: 'duckdb', ...file, database: ':memory:' },
])('the form gives back the $engine connection that it was opened with', (given) => {
  const config = ConnectionConfig.parse({ id: '1', name: 'Shop', password: '', ...given })
  expect(connectionFromForm(formFromConnection(config, noSettings))).toMatchObject(config)
})

test.each([
  'postgres://a%40b@[::1]:5433/my%20db?sslmode=verify-ca',
  'mysql://root@db1:3306',
  'mysql://root@db1:3306?ssl-mode=DISABLED&connect_timeout=90',
  'rediss://cache1:6379/3',
  'https://admin@search1:9200',
])('%s is written as it was read', (url) => {
  expect(formatConnectionUrl(parseConnectionUrl(url))).toBe(url)
})

test('connections that nobody named are told apart', () => {
  const form = { ...newConnectionForm(), host: 'db1', database: 'shop', user: 'app', port: '5432' }
  const first = connectionFromForm(form)
  const name = (change: Partial<ConnectionForm>) =>
    connectionFromForm({ ...form, id: 'second', ...change }, [first]).name
  expect(connectionFromForm(form, [first]).name).toBe('shop on db1') // saved again
  expect(name({ port: '5433' })).toBe('shop on db1 (port 5433)')
  expect(name({ port: '5433', user: 'admin' })).toBe('shop on db1 (admin, port 5433)')
  expect(name({ host: 'db2', user: 'admin' })).toBe('shop on db2')
  const ssh = { ...form.ssh, enabled: true, address: 'ann@bastion' }
  expect(name({ ssh })).toBe('shop on db1 (via bastion)')
})

test('another engine brings its usual port and login, but keeps what was typed', () => {
  const typed = { ...newConnectionForm(), user: 'app' }
  expect(withEngine(typed, 'mysql')).toMatchObject({ port: '3306', user: 'app', database: '' })
  const there = withEngine({ ...newConnectionForm(), port: '6000' }, 'sqlite')
  expect(withEngine(there, 'postgres')).toMatchObject({ port: '6000', database: 'postgres' })
})

test.each<[string, Partial<ConnectionForm>, string, Partial<ConnectionForm>]>([
  ['conn-host', { host: 'db1:6000' }, 'field of its own', { host: 'db1', port: '6000' }],
  ['conn-host', { host: ' ' }, 'Enter the address', { host: 'localhost' }],
  ['conn-port', { port: '70000' }, 'from 1 to 65535', { port: '5432' }],
  [
    'conn-host',
    { engine: 'redis', host: 'sentinel://me:p%40ss@a/main', database: '0' },
    'fields of its own',
    { host: 'sentinel://a/main', sentinel: { user: 'me', password: 'p@ss' } },
  ],
  ['conn-db', { engine: 'redis', database: 'x' }, 'numbers its databases', { database: '0' }],
  ['conn-ssl', { tag: 'prod' }, 'checked certificate', {}], // "prefer" checks none
])('%s of %o is mended with one click', (id, wrong, words, mended) => {
  const form = { ...newConnectionForm(), ...wrong }
  const problem = formProblems(form, new Set()).get(id)
  expect(problem?.message).toContain(words)
  const fixed = problem!.fix!.apply(form)
  expect(fixed).toMatchObject(mended)
  expect(formProblems(fixed, new Set()).size).toBe(0)
})

test.each([
  `psql 'postgresql://app:pw@db1:6000/shop'`,
  'host=db1 port=6000 dbname=shop user=app password=pw',
  'jdbc:postgresql://db1:6000/shop?user=app&password=pw',
])('%s in the host field is read as a URL', (host) => {
  const typed = { ...newConnectionForm(), host }
  expect(formProblems(typed, new Set()).size).toBe(0)
  const address = { host: 'db1', port: '6000', database: 'shop', user: 'app', password: 'pw' }
  expect(withAddressRead(typed)).toMatchObject(address)
})

test.each([
  ['jdbc:sqlserver://db1', 'Unsupported URL scheme'],
  ['postgres://app:pw@db1,db2/shop', 'names several servers'],
  ['app:pw@db1', 'Enter a name'],
  ['//app:pw@db1', 'Enter a name'],
  ['Server=db1;Pwd=pw', 'Enter a name'],
])('%s in the host field is refused', (host, words) => {
  const typed = { ...newConnectionForm(), host }
  expect(formProblems(typed, new Set()).get('conn-host')?.message).toContain(words)
  const { name, ...address } = connectionFromForm(typed)
  expect(name + formatConnectionUrl(address)).not.toContain('pw')
})

test.each([
  [
    { user: 'app', password: 'pw' },
    { engine: 'postgres', user: 'app', password: 'pw', port: '5432' },
  ],
  [{}, { engine: 'opensearch', user: '' }],
  [
    { engine: 'clickhouse', user: 'app', password: 'pw' },
    { engine: 'clickhouse', user: 'app', password: 'pw', port: '8443' },
  ],
] as const)('https:// typed as the host of %o only tells the host', (typed, read) => {
  const form = { ...newConnectionForm(), ...typed, host: 'https://db1.shop.net' }
  expect(withAddressRead(form)).toMatchObject({ ...read, host: 'db1.shop.net' })
})

test('a web address with a port tells that too, and one with a login is that of a whole server', () => {
  const form = filledFromUrl(newConnectionForm(), 'postgres://app:pw@db1/shop')
  const own = { engine: 'postgres', user: 'app', password: 'pw' }
  expect(filledFromUrl(form, 'https://db2:5544/')).toMatchObject({ ...own, port: '5544' })
  expect(filledFromUrl(form, 'https://[::1]/')).toMatchObject({ ...own, port: '5432' })
  expect(filledFromUrl(form, 'https://admin:secret@search:9200')).toMatchObject({
    engine: 'opensearch',
    host: 'search',
    port: '9200',
    user: 'admin',
    password: 'secret',
  })
})

test.each(['::1', 'db_1.example', '/run/my app@1'])('%s is a host as it is', (host) => {
  const typed = { ...newConnectionForm(), host }
  expect(formProblems(typed, new Set()).size).toBe(0)
  expect(withAddressRead(typed)).toBe(typed)
})

test('the settings change only where the form does, and unused SSH secrets are forgotten', () => {
  const tunnel = { host: 'gate', port: 22, user: 'me', privateKeyPath: '', useAgent: false }
  const secrets = { password: '', privateKey: '', passphrase: '', hasPassword: true }
  const settings: ConnectionSettings = {
    ...noSettings,
    connectionTags: { 1: 'dev', 2: 'prod' },
    connectionSsh: { 1: { ...tunnel, ...secrets }, 2: { ...tunnel, ...secrets } },
  }
  const config = ConnectionConfig.parse({ id: '1', name: 'Shop', password: '', ...server })
  const form = formFromConnection(config, settings)
  expect(settingsFromForm(form, settings, false)).toEqual({})
  expect(settingsFromForm({ ...form, tag: null }, settings, false)).toEqual({
    connectionTags: { 2: 'prod' },
  })

  const withAgent = { ...form, ssh: { ...form.ssh, login: 'agent' as const } }
  expect(settingsFromForm(withAgent, settings, true)).toMatchObject({
    connectionSsh: { 1: { host: 'gate', useAgent: true }, 2: { host: 'gate' } },
    clearSshSecrets: { 1: ['password', 'privateKey', 'passphrase'] },
  })
  // SQLite would refuse to connect through the tunnel that PostgreSQL had.
  const asFile = settingsFromForm({ ...form, engine: 'sqlite' }, settings, false)
  expect(Object.keys(asFile.connectionSsh!)).toEqual(['2'])
})
