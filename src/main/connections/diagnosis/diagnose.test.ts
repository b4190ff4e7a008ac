/*
 * Checks that failed connects lead to the right diagnosis. Most cases provoke a real failure,
 * against test servers, a small local HTTP server or files on disk, and send it through
 * causeOfFailure, which mimics the way of an error out of the worker. What those servers cannot be
 * made to say is built by hand and given to diagnose directly. The last tests call diagnosedError
 * as well, to check the message that the page receives and that it holds no secrets. The setup
 * hooks must run before the tables, as these log in with the accounts created there.
 */
import Database from 'better-sqlite3'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import { Redis } from 'ioredis'
import mysql from 'mysql2/promise'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { logIn } from '../../../../tests/support/log-in'
import { createPostgresDatabase, runOnPostgres, servers } from '../../../../tests/support/servers'
import { readConnectError } from '../../../shared/connections/connect-error'
import { ConnectionConfig } from '../../../shared/connections/connection-config'
import { ConnectionSshConfig } from '../../../shared/connections/connection-ssh-config'
import { CONNECTION_LOST } from '../../../shared/errors/connection-lost'
import { errorWithCode } from '../../../shared/errors/error-code'
import { errorInfoOf } from '../../../shared/errors/error-info'
import { workerFailure } from '../../session/worker-failure'
import { diagnose } from './diagnose'
import { diagnosedError } from './diagnosed-error'
import { localNetworkConsent } from './failure'

/**
 * Fills in the fields that a case does not care about. Values in `given` win, and whatever is
 * still absent, such as the engine, is left to the schema.
 */
function connection(given: object): ConnectionConfig {
  const least = { id: '', name: 'a', host: 'db.example', port: 1, password: '' }
  return ConnectionConfig.parse({ ...least, ...given })
}

/** The way an error takes: out of the client, across to this process, into a diagnosis. */
async function causeOfFailure(given: object): Promise<string> {
  const config = connection(given)
  // Turns both outcomes into a value: undefined for a login that worked, the reason for one that
  // failed. A table can therefore expect 'none' like any other cause.
  const error: unknown = await logIn(config).then(
    () => undefined,
    (reason: unknown) => reason,
  )
  if (!error) return 'none'
  const info = errorInfoOf(error)
  const { message } = error as Error
  // Only the message and the extracted info go on, not the error object itself, so a diagnosis
  // that needed anything else would fail here.
  const failure = workerFailure({ kind: 'error', id: '', message, ...(info && { info }) })
  return diagnose({ error: failure, config, ssh: undefined, forwardError: undefined }).cause
}

describe('PostgreSQL', () => {
  const postgres = { engine: 'postgres', ...servers.postgres15 }
  let database: string
  beforeAll(async () => {
    database = await createPostgresDatabase('postgres15')
    // The roles share the password of the regular login, which the cases below send. The password
    // is therefore right, and the refusal has to come from the limit, the missing LOGIN or the
    // missing right to connect.
    const login = `LOGIN PASSWORD '${postgres.password}'`
    // PostgreSQL lets PUBLIC connect to a new database, so without the REVOKE the stranger would
    // get in. The group role lacks LOGIN, and a limit of 0 leaves no connection for the full one.
    const setup = [
      `CREATE ROLE ${database}_full ${login} CONNECTION LIMIT 0`,
      `CREATE ROLE ${database}_group PASSWORD '${postgres.password}'`,
      `CREATE ROLE ${database}_stranger ${login}`,
      `REVOKE CONNECT ON DATABASE ${database} FROM PUBLIC`,
    ]
    for (const sql of setup) await runOnPostgres('postgres15', database, sql)
  })

  // The full role has no right to connect to the test's own database after the REVOKE, so its case
  // names postgres, where the limit is the one obstacle. template0 exists but accepts no
  // connections.
  test.each<[string, object]>([
    ['none', {}],
    ['password-rejected', { password: 'wrong' }],
    ['password-missing', { password: '' }],
    ['database-unknown', { database: 'nowhere' }],
    ['server-full', { user: 'full', database: 'postgres' }],
    ['user-not-allowed', { user: 'group' }],
    ['database-not-allowed', { user: 'stranger' }],
    ['database-closed', { database: 'template0' }],
    ['port-closed', { port: 1 }],
    ['host-not-found', { host: 'nowhere.invalid' }],
  ])('%s', async (cause, { user, ...given }: { user?: string }) => {
    // Rows carry short names: 'stranger' becomes the name of the database followed by _stranger.
    // Without a user nothing is spread, and the regular login stays in place.
    const role = user && { user: `${database}_${user}` }
    await expect(causeOfFailure({ ...postgres, database, ...given, ...role })).resolves.toBe(cause)
  })
})

describe('MySQL', () => {
  const mariadb = { engine: 'mysql', ...servers.mariadb }
  // The process id keeps the accounts of test runs side by side on one server apart.
  const name = `test_${process.pid}`
  beforeAll(async () => {
    // Without multipleStatements the driver would refuse the four CREATE USER statements in one
    // query.
    const admin = await mysql.createConnection({ ...servers.mariadb, multipleStatements: true })
    const login = `IDENTIFIED BY '${mariadb.password}'`
    await admin.query(`
      CREATE USER ${name}_locked ${login} ACCOUNT LOCK;
      CREATE USER ${name}_expired ${login} PASSWORD EXPIRE;
      CREATE USER ${name}_stranger ${login};
      CREATE USER ${name}_full ${login} WITH MAX_CONNECTIONS_PER_HOUR 1;`)
    await admin.end()
    // Uses up the single connection per hour that this account has, so that the login in the table
    // is the second one and is refused.
    await causeOfFailure({ ...mariadb, user: `${name}_full` })
  })

  test.each<[string, object]>([
    ['none', { database: 'ketrel' }],
    ['password-rejected', { password: 'wrong' }],
    ['database-unknown', { database: 'nowhere' }],
    ['database-not-allowed', { user: 'stranger', database: 'ketrel' }],
    ['user-not-allowed', { user: 'locked' }],
    ['user-not-allowed', { user: 'expired' }],
    ['server-full', { user: 'full' }],
    ['tls-unsupported', { ssl: true }],
    ['port-closed', { port: 1 }],
  ])('%s', async (cause, { user, ...given }: { user?: string }) => {
    const account = user && { user: `${name}_${user}` }
    await expect(causeOfFailure({ ...mariadb, ...given, ...account })).resolves.toBe(cause)
  })
})

describe('Redis', () => {
  const redis = { engine: 'redis', ...servers.redis }
  const user = `test_${process.pid}`
  beforeAll(async () => {
    const { host, port, password } = servers.redis
    const admin = new Redis({ host, port, password })
    // The user can authenticate but may run no command except HELLO. The login itself thus
    // succeeds, and the refusal comes with a later command.
    await admin.call('ACL', 'SETUSER', user, 'on', `>${password}`, '-@all', '+hello')
    admin.disconnect()
  })

  // A Redis cluster has database 0 only, so asking one of its nodes for 3 fails just as 99 does on
  // the single server.
  test.each<[string, object]>([
    ['none', {}],
    ['password-rejected', { password: 'wrong' }],
    ['password-missing', { password: '' }],
    ['user-not-allowed', { user }],
    ['database-unknown', { database: '99' }],
    ['database-unknown', { ...servers.redisCluster[0], database: '3' }],
    ['port-closed', { port: 1 }],
  ])('%s', async (cause, given) => {
    await expect(causeOfFailure({ ...redis, ...given })).resolves.toBe(cause)
  })
})

describe('servers that speak HTTP', () => {
  let answer: (response: ServerResponse) => void
  // The arrow function looks up `answer` at each request. Passing the variable itself would hand
  // over undefined, as the tests assign it later.
  const server = createServer((_request, response) => answer(response))
  // Port 0 lets the system pick a free port. The hook waits for 'listening', because the address
  // can be read only after that.
  beforeAll(() => once(server.listen(0, '127.0.0.1'), 'listening'))
  afterAll(() => void server.close())

  test.each<[engine: string, status: number, body: string, cause: string]>([
    [
      'clickhouse',
      403,
      'Code: 516. DB::Exception: default: Authentication failed: no. (AUTHENTICATION_FAILED)',
      'password-rejected',
    ],
    [
      'clickhouse',
      404,
      'Code: 81. DB::Exception: Database nowhere does not exist. (UNKNOWN_DATABASE)',
      'database-unknown',
    ],
    [
      'clickhouse',
      500,
      'Code: 202. DB::Exception: Too many simultaneous queries. (TOO_MANY_SIMULTANEOUS_QUERIES)',
      'server-full',
    ],
    ['clickhouse', 400, 'Port 9000 is for clickhouse-client program', 'wrong-service'],
    ['opensearch', 401, 'Unauthorized', 'password-rejected'],
    ['opensearch', 403, 'Forbidden', 'user-not-allowed'],
    ['opensearch', 503, 'OpenSearch Security not initialized.', 'server-not-ready'],
  ])('%s %i %s', async (engine, status, body, cause) => {
    answer = (response) => response.writeHead(status).end(body)
    const { port } = server.address() as AddressInfo
    const given = { engine, host: '127.0.0.1', port, user: 'ann', password: 'secret' }
    await expect(causeOfFailure(given)).resolves.toBe(cause)
    // The server speaks plain HTTP, so a TLS handshake fails whatever the row's answer would be.
    // The diagnosis must then name TLS and not the account.
    await expect(causeOfFailure({ ...given, ssl: true })).resolves.toBe('tls-unsupported')
    await expect(causeOfFailure({ ...given, port: 1 })).resolves.toBe('port-closed')
  })
})

describe('files', () => {
  // Created while the tests are being collected, not in a hook, because the table below needs the
  // finished paths as its values.
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-files-'))
  const text = join(folder, 'notes.txt')
  const locked = join(folder, 'locked.db')
  const lockedDuckdb = join(folder, 'locked.duckdb')
  const holder = new Database(locked)
  // Writes 12,000 bytes of text. An empty file would not do, since SQLite takes one for a new
  // database.
  writeFileSync(text, 'no database '.repeat(1_000))
  // The open exclusive transaction holds the lock until the connection closes. The table makes
  // sure that the file is a real database and fails for the lock alone.
  holder.exec('CREATE TABLE t (a); PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE')
  afterAll(() => {
    // Closed before the folder is removed, because Windows does not delete a file that is still
    // open.
    holder.close()
    rmSync(folder, { recursive: true })
  })

  test.each([
    ['sqlite', text, 'file-no-database'],
    ['sqlite', locked, 'file-locked'],
    ['duckdb', text, 'file-no-database'],
    ['duckdb', join(folder, 'gone.duckdb'), 'file-missing'],
  ])('%s %s: %s', async (engine, database, cause) => {
    await expect(causeOfFailure({ engine, database })).resolves.toBe(cause)
  })

  test('a DuckDB file that another program works with', async () => {
    // The holder has to be a process of its own, as file locks on POSIX systems do not conflict
    // within one process. The global variable keeps the instance from being collected, the
    // interval keeps the process running, and JSON.stringify escapes backslashes in the path.
    const script = `import('@duckdb/node-api').then(async ({ DuckDBInstance }) => {
      globalThis.held = await DuckDBInstance.create(${JSON.stringify(lockedDuckdb)})
      console.log('held')
      setInterval(() => {}, 1000)
    })`
    const other = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
    try {
      // The child prints only once it has the file open. Logging in earlier would be a race for
      // the lock.
      await once(other.stdout, 'data')
      const given = { engine: 'duckdb', database: lockedDuckdb }
      await expect(causeOfFailure(given)).resolves.toBe('file-locked')
    } finally {
      // Runs even when the expectation fails; the interval would otherwise keep the child alive
      // after the tests.
      other.kill()
    }
  })
})

// What the servers of the tests cannot be made to say.
test.each<[string, string, object, object?]>([
  ['server-not-ready', 'the database system is starting up', { code: '57P03' }],
  ['server-full', 'Too many connections', { errno: 1040, sqlstate: '08004' }, { engine: 'mysql' }],
  ['user-not-allowed', "Access denied for user 'a'@'b'", { errno: 1698 }, { engine: 'mysql' }],
  [
    'user-not-allowed',
    'Server requests authentication using unknown plugin client_ed25519. See TODO',
    { code: 'AUTH_SWITCH_PLUGIN_ERROR' },
    { engine: 'mysql' },
  ],
  ['server-not-ready', 'It fell silent.', { code: 'ETIMEDOUT', reached: 'login' }],
  ['server-not-ready', 'LOADING Redis is loading the dataset in memory', {}, { engine: 'redis' }],
  ['no-answer', 'timeout expired', {}],
  ['server-not-ready', 'timeout expired', { reached: 'tls' }],
  [
    'password-rejected',
    'PAM authentication failed for user "a"',
    { code: '28000' },
    { password: 'b' },
  ],
  ['no-answer', 'It took too long.', { code: 'REQUEST_TIMED_OUT' }],
  ['no-route', 'connect EHOSTUNREACH 10.0.0.1:5432', { code: 'EHOSTUNREACH' }],
  ['certificate-date', 'certificate has expired', { code: 'CERT_HAS_EXPIRED' }, { ssl: true }],
  ['tls-file', 'ENOENT', { code: 'TLS_KEY_UNREADABLE' }, { ssl: true }],
  ['tls-mode-refused', 'This mode checks nothing.', { code: 'TLS_MODE_REFUSED' }, { ssl: true }],
  ['server-not-ready', 'It has lost a node.', { code: 'CLUSTER_NOT_WHOLE' }, { engine: 'redis' }],
  ['unknown', 'SELECT 1: timed out', { code: 'BOOTSTRAP_FAILED' }],
  ['unknown', "DuckDB's Excel extension is not installed", {}, { engine: 'duckdb' }],
])('%s: %s', (cause, message, info, given = {}) => {
  // Marks the failure as a lost connection too, which must change neither the cause nor the
  // original words in `raw`.
  const error = workerFailure({ kind: 'error', id: '', message, info, fatal: CONNECTION_LOST })
  // The optional last column overrides the defaults. The PAM row needs it for a password, since an
  // empty one would make the cause password-missing.
  const config = connection(given)
  const diagnosis = diagnose({ error, config, ssh: undefined, forwardError: undefined })
  expect(diagnosis.cause).toBe(cause)
  // Checks for containment because codes may follow on a line of their own: “Too many connections”
  // is followed by (08004, 1040).
  expect(diagnosis.raw).toContain(message)
})

test('a Mac needs consent for the local network, and its servers know the account as their first user', () => {
  // The platform is an argument, so both answers can be checked on any system.
  expect([localNetworkConsent('darwin'), localNetworkConsent('linux')]).toEqual([
    expect.stringContaining('Privacy & Security → Local Network'),
    undefined,
  ])
  // Only the host differs between the two calls, so a difference in the fixes can come from
  // nothing else.
  const fixesFor = (host: string) => {
    const error = Object.assign(new Error('role "postgres" does not exist'), { code: '28000' })
    const config = connection({ host, user: 'postgres' })
    return diagnose({ error, config, ssh: undefined, forwardError: undefined }).fixes.join()
  }
  expect(fixesFor('localhost')).toContain(`“${userInfo().username}”`)
  expect(fixesFor('db.example')).not.toContain('account')
})

test('a port that listens is not called unreachable, whatever speaks there', async () => {
  // The error is made by hand and claims a timeout, while the configuration points at a running
  // server. The expected message contradicts the code, so it cannot be derived from the error
  // alone.
  const error = Object.assign(new Error('connect ETIMEDOUT'), { code: 'ETIMEDOUT' })
  const config = connection({ engine: 'redis', ...servers.redis, ssl: true })
  const { message } = await diagnosedError({
    error,
    config,
    ssh: undefined,
    forwardError: undefined,
  })
  expect(message).toContain('The server has no TLS on this port')
})

test.each([
  'no pg_hba.conf entry for host "10.1.2.3", user "ann", database "shop", no encryption',
  'pg_hba.conf rejects connection for host "10.1.2.3", user "ann", database "shop", no encryption',
])('TLS that the server insists on: %s', (message) => {
  // A role that does not exist comes with the same code 28000 in the test above, so the text has
  // to decide between the two.
  const error = Object.assign(new Error(message), { code: '28000' })
  const { field, detail, fixes } = diagnose({
    error,
    config: connection({ user: 'ann' }),
    ssh: undefined,
    forwardError: undefined,
  })
  expect(field).toBe('ssl')
  expect(detail).toContain('10.1.2.3')
  expect(fixes[0]).toContain('Turn TLS on')
})

test('the page gets the diagnosis in the message, and no secret with it', async () => {
  // Three secrets are in play: the passwords of database and SSH server, and the login for the
  // sentinels inside the host. The error text below repeats them all.
  const ssh = ConnectionSshConfig.parse({ host: 'jump', user: 'ann', password: 'jump-secret' })
  const config = connection({
    engine: 'redis',
    password: 'db-secret',
    host: 'sentinel://s3ntinel@h1,h2/master',
  })
  const error = new Error('WRONGPASS for db-secret and jump-secret at sentinel://s3ntinel@h1')
  const { message } = await diagnosedError({ error, config, ssh, forwardError: undefined })
  expect(message).not.toMatch(/db-secret|jump-secret|s3ntinel/)
  expect(readConnectError(message).diagnosis).toMatchObject({ cause: 'password-rejected' })

  const code = 'EXCEL_EXTENSION_MISSING'
  // No diagnosis fits this text, so the message falls back to the first line of the error. The
  // secret in it is masked, the second line is dropped and the code survives.
  const unknown = errorWithCode(code, 'Strange things with db-secret\nand more')
  const told = await diagnosedError({ error: unknown, config, ssh, forwardError: undefined })
  expect(told).toMatchObject({ message: 'Strange things with ***', code })
})
