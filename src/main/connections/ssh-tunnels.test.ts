/*
 * Opens real tunnels through the SSH server of the tests and checks host keys, sharing, handing
 * on, loss and the ways to log in. Where that server does not fit, a relay stands before it or an
 * `ssh2` server inside the test replaces it. Each test starts with an empty store, new tunnels and
 * a user who accepts host keys, and its tunnels are closed afterwards. An open tunnel is kept for
 * the same id and target even if the login differs, so tests that try several logins under 'a'
 * close it in between.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { connect, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import pg from 'pg'
import { Server } from 'ssh2'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startRelay } from '../../../tests/support/relay'
import { servers } from '../../../tests/support/servers'
import { openTestStore } from '../../../tests/support/store'
import { ConnectionSshConfig } from '../../shared/connections/connection-ssh-config'
import { errorInfoOf } from '../../shared/errors/error-info'
import type { Store } from '../store/store'
import type { HostKeyQuestion, SshTunnels } from './connection-services'
import { createConnectionServices } from './create-connection-services'

const { host, port, user, privateKeyFile } = servers.ssh
const serverName = `${host}:${port}`
const sshServer = ConnectionSshConfig.parse({ host, port, user, privateKeyPath: privateKeyFile })
/**
 * The SSH server resolves this name, so 'localhost' is the machine as seen from there.
 */
const database = { host: 'localhost', port: servers.postgres15.port }
const folder = mkdtempSync(join(tmpdir(), 'ketrel-ssh-'))
afterAll(() => rmSync(folder, { recursive: true }))

let store: Store
let tunnels: SshTunnels
const askHostKey = vi.fn<(question: HostKeyQuestion) => Promise<boolean>>()

beforeEach(() => {
  // The reset also drops one-time answers that a test did not use up, and sets the count of
  // questions back to zero.
  askHostKey.mockReset().mockResolvedValue(true)
  store = openTestStore()
  tunnels = createConnectionServices({ ...store, askHostKey }).tunnels
})
afterEach(() => tunnels.closeAllTunnels())

function open(ssh: Partial<ConnectionSshConfig> = {}, target = database, id = 'a') {
  return tunnels.openTunnel({ id, ssh: { ...sshServer, ...ssh }, ...target })
}

/**
 * Turns the rejection into its error fields, so that tests compare these and not the wording.
 */
async function openFailure(ssh: Partial<ConnectionSshConfig>): Promise<object> {
  const error: unknown = await open(ssh).then(
    () => undefined,
    (reason: unknown) => reason,
  )
  return errorInfoOf(error) ?? {}
}

test('a database is reached through the tunnel, and what it sends arrives whole', async () => {
  const localEnd = await open()
  expect(localEnd.host).toBe('127.0.0.1')
  // `localEnd` comes last because its host and port must replace the database's own; otherwise the
  // client would go past the tunnel.
  const client = new pg.Client({ ...servers.postgres15, database: 'postgres', ...localEnd })
  await client.connect()
  // Six characters three million times make the 18,000,000 expected below, enough to need a great
  // many chunks.
  const { rows } = await client.query<{ t: string }>("SELECT repeat('ketrel', 3000000) AS t")
  await client.end()
  expect(rows[0]?.t.length).toBe(18_000_000)
})

test('a new host key is asked about once; a changed one is refused until the user decides', async () => {
  // The first open is refused and stores nothing, so the second asks again and is accepted. The
  // third finds the stored key: three opens, two questions. It uses the id 'b' because 'a' would
  // return its open tunnel without connecting.
  askHostKey.mockResolvedValueOnce(false)
  await expect(openFailure({})).resolves.toMatchObject({ source: 'ssh', hostKey: 'unknown' })
  expect(store.settings.read().sshKnownHosts).toBeUndefined()
  await open()
  await open({}, database, 'b')
  // `ssh-keygen -l` prints the length, the fingerprint and a comment with spaces between, so the
  // second word is the fingerprint.
  const fingerprint = execFileSync('ssh-keygen', ['-lf', join(privateKeyFile, '../host_key.pub')])
  const unknown = { kind: 'unknown', host, port, fingerprint: fingerprint.toString().split(' ')[1] }
  expect(askHostKey.mock.calls).toEqual([[unknown], [unknown]])

  const known = store.settings.read().sshKnownHosts?.[serverName]
  const other = { ...known!, key: 'AAAAC3NzaC1lZDI1NTE5AAAAIA==' }
  store.settings.setSetting('sshKnownHosts', { [serverName]: other })
  // Host keys are checked while connecting, so the open tunnel has to go first.
  tunnels.closeTunnel('a')
  askHostKey.mockResolvedValueOnce(false)
  await expect(openFailure({})).resolves.toMatchObject({ source: 'ssh', hostKey: 'changed' })
  const { expectedFingerprint } = askHostKey.mock.lastCall![0] as { expectedFingerprint?: string }
  expect(expectedFingerprint).toMatch(/^SHA256:/)
  // A refusal leaves the stored entry as it was; only the accepted open below puts the server's
  // key back.
  expect(store.settings.read().sshKnownHosts?.[serverName]).toEqual(other)
  await open()
  expect(store.settings.read().sshKnownHosts?.[serverName]?.key).toBe(known?.key)
})

test('a trusted key that cannot be remembered holds for this once', async () => {
  // SQLite now refuses to write. The open succeeds all the same, but the second one has to ask
  // again.
  store.database.pragma('query_only = ON')
  await open()
  await open({}, database, 'b')
  expect(askHostKey).toHaveBeenCalledTimes(2)
})

test('an answer that comes after the tunnel was given up changes nothing', async () => {
  let answer = (_accepted: boolean) => {}
  askHostKey.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  const opening = open()
  // Closing before the question is asked would end the attempt earlier, and there would be no late
  // answer to test.
  await vi.waitUntil(() => askHostKey.mock.calls.length > 0)
  tunnels.closeTunnel('a')
  await expect(opening).rejects.toThrow('ssh tunnel was closed while it was opening')
  answer(true)
  // Gives the late answer time to do harm before the store is looked at.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(store.settings.read().sshKnownHosts).toBeUndefined()
})

test('one tunnel serves all who ask for the same way', async () => {
  // Both calls run before either tunnel is open: the first has already entered its attempt, and
  // the second waits for the same one.
  const [first, shared] = await Promise.all([open(), open()])
  expect(shared).toEqual(first)
  await expect(open()).resolves.toEqual(first)
  const elsewhere = await open({}, { ...database, port: servers.postgres18.port })
  expect(elsewhere.port).not.toBe(first.port)
  // The other target took over the id 'a', which closed the first tunnel and its port. `once`
  // resolves here, as 'error' is the very event it waits for.
  const [refusal] = (await once(connect(first.port, first.host), 'error')) as [Error]
  expect(refusal).toMatchObject({ code: 'ECONNREFUSED' })
})

test('a tunnel that was handed on is taken over once, and only for the same way', async () => {
  const tried = await open({}, database, 'tried')
  tunnels.handOnTunnel('tried')
  const elsewhere = { ...database, port: servers.postgres18.port }
  // One differs in the login, the other in the target, so neither may take the tunnel. With
  // `useAgent` the key file is still tried first.
  const others = [await open({ useAgent: true }, database, 'b'), await open({}, elsewhere, 'c')]
  expect(others).not.toContainEqual(tried)
  await expect(open()).resolves.toEqual(tried)
  await expect(open({}, database, 'd')).resolves.not.toEqual(tried)
  // The tunnel now belongs to 'a', so its former id closes nothing.
  tunnels.closeTunnel('tried')
  await expect(open()).resolves.toEqual(tried)
})

test('a lost tunnel is noticed at once by whoever uses it, and opened anew', async () => {
  const relay = await startRelay(servers.ssh)
  const viaRelay = { port: relay.port }
  try {
    const localEnd = await open(viaRelay)
    const client = new pg.Client({ ...servers.postgres15, database: 'postgres', ...localEnd })
    // The listener has to be there before the cut, as an 'error' event nobody listens to would be
    // thrown.
    await client.connect()
    // It may report both the reset and the end.
    const broken = new Promise((resolve) => client.on('error', resolve))
    relay.cut()
    await broken
    // A lost tunnel keeps its entry until it is replaced or closed, so the reason can still be
    // read.
    expect(tunnels.tunnelForwardError('a')?.message).toContain('lost')
    const again = await open(viaRelay)
    expect(again.port).not.toBe(localEnd.port)
  } finally {
    tunnels.closeAllTunnels()
    relay.stop()
  }
})

test('the far side’s refusal is remembered', async () => {
  // Opening succeeds although nothing answers at the target: that is dialled only when a
  // connection is wanted.
  await open({}, { host: 'localhost', port: 1 })
  await expect(tunnels.dialTarget('a')).rejects.toThrow('Connection refused')
  expect(tunnels.tunnelForwardError('a')?.message).toContain('refused')
})

test('a key with a passphrase, and what is wrong with a key', async () => {
  // `ssh-keygen -p` rewrites the file in place, so the passphrase goes on a copy. The second key
  // is sound but unknown to the server, which makes the login fail and not the reading.
  const locked = join(folder, 'locked')
  copyFileSync(privateKeyFile, locked)
  execFileSync('ssh-keygen', ['-p', '-q', '-P', '', '-N', 'open sesame', '-f', locked])
  const other = join(folder, 'other')
  execFileSync('ssh-keygen', ['-q', '-t', 'ecdsa', '-N', '', '-f', other])

  await open({ privateKeyPath: locked, passphrase: 'open sesame' })
  tunnels.closeTunnel('a')
  await open({ privateKeyPath: '', privateKey: readFileSync(privateKeyFile, 'utf8') })
  tunnels.closeTunnel('a')
  const problems: [Partial<ConnectionSshConfig>, object][] = [
    [{ privateKeyPath: locked }, { code: 'KEY_PASSPHRASE_MISSING' }],
    [{ privateKeyPath: locked, passphrase: 'wrong' }, { code: 'KEY_PASSPHRASE_WRONG' }],
    [{ privateKeyPath: `${privateKeyFile}.pub` }, { code: 'KEY_IS_PUBLIC' }],
    [{ privateKeyPath: '/nowhere/id' }, { code: 'KEY_FILE_UNREADABLE' }],
    [{ privateKey: 'no key' }, { code: 'KEY_INVALID' }],
    [{ privateKeyPath: other }, { level: 'client-authentication' }],
    [{ port: 1 }, { code: 'ECONNREFUSED' }],
  ]
  // Needs no closing in between, since a failed attempt removes its own entry.
  for (const [ssh, info] of problems) {
    await expect(openFailure(ssh)).resolves.toMatchObject({ source: 'ssh', ...info })
  }
})

test('the agent’s keys', async () => {
  const socket = join(folder, 'agent')
  // The agent goes on in the background after this call returns, so its process id is read from
  // the output to end it later.
  const started = execFileSync('ssh-agent', ['-a', socket, '-s']).toString()
  const pid = Number(/SSH_AGENT_PID=(\d+)/.exec(started)?.[1])
  try {
    vi.stubEnv('SSH_AUTH_SOCK', socket)
    const agentOnly = { privateKeyPath: '', useAgent: true }
    // The agent runs but holds no key yet, so the server refuses the login; `NO_AGENT` would mean
    // that no agent was found.
    await expect(openFailure(agentOnly)).resolves.toMatchObject({ level: 'client-authentication' })
    execFileSync('ssh-add', ['-q', privateKeyFile], { stdio: 'ignore' })
    await open(agentOnly)
  } finally {
    vi.unstubAllEnvs()
    process.kill(pid)
  }
})

// The sshd of the tests lets nobody in by password.
test.each(['password', 'keyboard-interactive'])('a password, asked for by %s', async (method) => {
  const hostKey = readFileSync(join(privateKeyFile, '../host_key'))
  const server = new Server({ hostKeys: [hostKey] }, (client) => {
    client.on('error', () => {})
    client.on('authentication', (login) => {
      // Names the one method that may go on, which leads the client past 'none' and, for the
      // second case, past the plain password.
      if (login.method !== method) return login.reject([method as 'password'])
      const judge = (password?: string) => (password === 'right' ? login.accept() : login.reject())
      if (login.method === 'password') return judge(login.password)
      if (login.method === 'keyboard-interactive') {
        // `echo: false` matters: `sshLogins` gives the password only to prompts that hide what is
        // typed, and an empty answer to others.
        login.prompt([{ prompt: 'Password:', echo: false }], ([answer]) => judge(answer))
      }
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  try {
    const login = { port, privateKeyPath: '' }
    await open({ ...login, password: 'right' })
    tunnels.closeTunnel('a')
    const failure = await openFailure({ ...login, password: 'wrong' })
    expect(failure).toMatchObject({ level: 'client-authentication' })
  } finally {
    server.close()
  }
})
