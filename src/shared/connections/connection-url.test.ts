import { expect, test } from 'vitest'
import { parseConnectionUrl, prefillFromConnectionUrl } from './connection-url'
import { effectiveTlsMode } from './tls-policy'

test.each([
  [
    'postgres://app@db1/sales',
    { engine: 'postgres', host: 'db1', port: 5432, database: 'sales', user: 'app' },
  ],
  [
    ' POSTGRESQL://Db1:6543?dbname=sales&sslmode=ALLOW ',
    { host: 'db1', port: 6543, database: 'sales', ssl: true, tls: { mode: 'prefer' } },
  ],
  ['mariadb://db1', { engine: 'mysql', port: 3306, database: '' }],
  ['rediss://cache1', { engine: 'redis', port: 6379, database: '0', ssl: true }],
  ['redis://cache1?db=2', { database: '2' }],
  ['https://search1/anything', { engine: 'opensearch', port: 9200, database: '', ssl: true }],
  ['http://search1:80', { port: 80 }],
  ['postgres://[::1]:5433/x', { host: '::1', port: 5433 }],
  ['postgres://a%40b:p%2525@db1/my%20db', { user: 'a@b', password: 'p%25', database: 'my db' }],
  ['postgres://db1/x?user=me&password=50%25+off', { user: 'me', password: '50% off' }],
  [
    `psql 'postgresql://app:pw@db1/sales?sslmode=require'`,
    { host: 'db1', user: 'app', password: 'pw', database: 'sales' },
  ],
  ['jdbc:postgresql://db1:6543/sales?user=app&password=pw', { port: 6543, password: 'pw' }],
  [
    `psql "host=db1 port=6543 dbname=sales user=app password='it\\'s a/#' sslmode=require"`,
    { host: 'db1', port: 6543, database: 'sales', user: 'app', password: `it's a/#` },
  ],
  [
    'postgres://app:pw@localhost:1/x?host=/run/Sales&port=6543',
    { host: '/run/Sales', port: 6543, password: 'pw' },
  ],
  ['postgres://%2Frun%2FSales/x', { host: '/run/Sales' }],
  ['jdbc:postgresql://db1/x?user=me@db1&password=pw', { host: 'db1', user: 'me@db1' }],
  ['https://search1/app/home#/?x=@timestamp', { host: 'search1' }],
  [
    `postgres://db1/x?options=-c%20search_path%3Dsales,o'x%20-c%20geqo=off&schema=public`,
    {
      bootstrapSql: `SELECT set_config('search_path', 'sales,o''x', false);\nSELECT set_config('geqo', 'off', false);`,
    },
  ],
  [
    'postgres://db1/x?options=-N%2010%0ADROP%20-c%20geqo=off%0Ax&connect_timeout=300',
    {
      bootstrapSql: `SELECT set_config('geqo', 'off', false);\n-- Left out of the URL's options: -N 10 DROP x`,
      connectTimeoutSeconds: 300,
    },
  ],
  [
    'postgres://db1/x?schema=Sales',
    { bootstrapSql: `SELECT set_config('search_path', '"Sales"', false);` },
  ],
])('%s', (url, expected) => {
  expect(parseConnectionUrl(url)).toMatchObject(expected)
})

test.each([
  ...[
    ['postgres://db1', 'prefer'],
    ['postgres://db1?sslmode=disable', 'disable'],
    ['postgres://db1?ssl=true&sslmode=require', 'require'],
    ['postgres://db1?ssl=TRUE', 'verify-full'],
    ['postgres://db1?sslmode=require&sslrootcert=/ca.pem', 'verify-ca'],
    ['postgres://db1?sslmode=verify-full&sslnegotiation=direct', 'verify-full'],
    ['postgres://db1?sslmode=no-verify&ssl_min_protocol_version=TLSv1.2', 'require'],
    ['postgres://db1?sslidentity=me.p12&sslpassword=x&sslaccept=strict', 'verify-full'],
  ],
  ...[
    ['mysql://db1?charset=utf8mb4', 'prefer'],
    ['mysql://db1?ssl-mode=DISABLED', 'disable'],
    ['mysql://db1?ssl-mode=REQUIRED', 'require'],
    ['mysql://db1?sslMode=VERIFY_IDENTITY', 'verify-full'],
    ['mysql://db1?useSSL=true&requireSSL=true&verifyServerCertificate=true', 'verify-ca'],
    ['mysql://db1?useSSL=false&allowPublicKeyRetrieval=true', 'disable'],
    ['mysql://db1?tls=skip-verify', 'require'],
    ['mysql://db1?sslMode=REQUIRED&enabledTLSProtocols=TLSv1.2,TLSv1.3', 'require'],
    ['mysql://db1?sslaccept=strict', 'verify-full'],
    ['mysql://db1?ssl={"rejectUnauthorized":true}', 'verify-full'],
  ],
  ...[
    ['clickhouse://db1', 'disable'],
    ['clickhouse://db1?secure=true', 'verify-full'],
    ['clickhouse://db1?secure&skip_verify=1', 'require'],
    ['clickhouse://db1?ssl=true&sslmode=none', 'require'],
    ['redis://db1', 'disable'],
    ['rediss://db1?ssl_cert_reqs=none', 'require'],
    ['rediss://db1?sslmode=disable', 'verify-full'],
  ],
])('%s asks for TLS: %s', (url, mode) => {
  expect(effectiveTlsMode(parseConnectionUrl(url))).toBe(mode)
})

test.each([
  ['db1:5432', 'Not a connection URL'],
  ['sqlite:///tmp/x.db', 'Unsupported URL scheme "sqlite://"'],
  ['postgres://db1:99999/x', 'Could not parse the connection URL'],
  ['postgres://u:a#b@db1/x', 'as %23'],
  ['postgres://u:a/b@db1/x', 'as %2F'],
  ['postgres://u:1#b@db1/x', 'as %23'], // else the port 1 of a server "u"
  ['postgres://u:1/b@db1/x', 'as %2F'],
  ['postgres://u:1?b@db1/x', 'as %3F'],
  ['https://u:1#b@search1', 'as %23'],
  ['host=db1;password=pw', 'has no host'],
  [`psql 'postgres://db1/x' -c 'SELECT 1'`, 'Not a connection URL'],
  ['postgres://u:p@db1:5432,db2:5432/x', 'names several servers'],
  ['postgres:///x', 'The connection URL has no host'],
  ['postgres://db1?sslmode=Strict', 'Unknown sslmode "strict"'],
  ['mysql://db1?ssl-fips-mode=ON', 'does not know what "ssl-fips-mode" in this URL means'],
  ['postgres://db1/100%', 'Write it as "%25"'],
])('%s is refused', (url, reason) => {
  expect(() => parseConnectionUrl(url)).toThrow(reason)
})

test('a connection without a name of its own is called as its host', () => {
  expect(prefillFromConnectionUrl('postgres://db1/x', { name: '  ' })).toMatchObject({
    name: 'db1',
    readOnly: false,
  })
  expect(prefillFromConnectionUrl('postgres://db1/x', { name: ' Sales ', readOnly: true })).toEqual(
    expect.objectContaining({ name: 'Sales', readOnly: true }),
  )
})
