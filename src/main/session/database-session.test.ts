/*
 * Drives a DatabaseSession against a scripted worker, a test store and stubbed connection
 * services, and checks what reaches the worker, what the page is told and how each call ends. A
 * test holds back the next request of a kind, starts the calls, and then releases or fails the
 * held one, which fixes the order of events without timers. The hold has to be placed before the
 * request it should catch. The worker's list of received requests is the main evidence: a second
 * 'connect' means a reconnect or another choice, a missing 'query' a statement that never ran.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { connectErrorMessage } from '../../shared/connections/connect-error'
import { ConnectionConfig } from '../../shared/connections/connection-config'
import { CONNECTION_LOST } from '../../shared/errors/connection-lost'
import type { WorkerRequestInput } from '../../shared/protocol/worker-request'
import type { ConnectionServices } from '../connections/connection-services'
import { openTestStore } from '../../../tests/support/store'
import type { Store } from '../store/store'
import type { WorkerAnswer } from '../worker/worker-supervisor'
import { DatabaseSession } from './database-session'

let store: Store
let worker: ScriptedWorker
let session: DatabaseSession
let connections: ConnectionServices
/**
 * Shared by all tests and cleared before each, since many of them count its calls.
 */
const push = vi.fn()

beforeEach(() => {
  push.mockClear()
  store = openTestStore()
  worker = new ScriptedWorker()
  connections = {
    tunnels: {
      openTunnel: vi.fn(async () => ({ host: '127.0.0.1', port: 40_000 })),
      closeTunnel: vi.fn(),
      handOnTunnel: vi.fn(),
      closeAllTunnels: vi.fn(),
      dialTarget: vi.fn(),
      tunnelForwardError: () => undefined,
    },
    sshUnsupportedReason: () => undefined,
    // Hands the error on as it is, so that tests can match the worker's own words.
    diagnosedError: async ({ error }) => error as Error,
    assertFilesChosen: async () => {},
    buildDuckdbAttachments: () => [],
  }
  session = new DatabaseSession({ worker, ...store, connections, push })
})

describe('changing the connection', () => {
  test('a statement waits for it, a ping does not', async () => {
    const connectingTo = worker.hold('connect')
    const connecting = connect('a')
    const result = run('SELECT 1')
    await session.callWorker({ kind: 'ping', message: 'hi' }, 'ping')
    // The ping has been answered by now, so a statement that didn't wait for the connect would
    // already be in the list.
    expect(worker.kinds()).not.toContain('query')
    connectingTo.release()
    await connecting
    // The scripted worker puts the id of the connection it last opened into `command`, which shows
    // where a statement ran.
    await expect(result).resolves.toMatchObject({ command: 'a' })
  })

  test('what breaks on the old connection brings nothing of it back', async () => {
    await connect('a')
    const slow = worker.hold('query')
    const statement = run('SELECT 1')
    // Asked for before the old statement fails, so the session epoch has moved on and the failure
    // is passed to the caller without a recovery. The two connects counted below are those of a
    // and b.
    const connecting = connect('b')
    slow.fail(lostConnection)
    await expect(statement).rejects.toThrow('Connection terminated')
    await connecting
    await expect(run('SELECT 2')).resolves.toMatchObject({ command: 'b' })
    expect(worker.kinds().filter((kind) => kind === 'connect')).toHaveLength(2)
  })

  test('a connect gives way to the next choice, and one that still waits is never begun', async () => {
    const silent = worker.hold('connect')
    // The expectations are attached at once, so that neither rejection goes unhandled while the
    // test waits for the worker.
    const [first, second] = [connect('a'), connect('b')].map((given) =>
      expect(given).rejects.toThrow('cancelled'),
    )
    await expect.poll(() => worker.kinds()).toContain('connect')
    const third = connect('c')
    await expect.poll(() => worker.kinds()).toContain('connectCancel')
    // The scripted worker doesn't end a held connect when it gets 'connectCancel', so the test
    // does it. The two connects are then a and c; b was dropped while it waited.
    silent.fail({ message: 'The connect was cancelled.' })
    await Promise.all([first, second, third])
    expect(session.retainedSession?.id).toBe('c')
    expect(worker.kinds().filter((kind) => kind === 'connect')).toHaveLength(2)
  })

  test('a failed connect leaves no session, no tunnel, and an idle worker', async () => {
    await connect('a')
    store.settings.setSetting('connectionSsh', { b: { host: 'jump', user: 'me' } as never })
    // A hold may be settled before its request arrives; that request then fails as soon as it is
    // made.
    worker.hold('connect').fail({ message: 'password authentication failed' })
    await expect(connect('b')).rejects.toThrow('password authentication failed')
    expect(session.retainedSession).toBeUndefined()
    expect(worker.kinds().at(-1)).toBe('disconnect')
    expect(connections.tunnels.closeTunnel).toHaveBeenCalledWith('a')
    expect(connections.tunnels.closeTunnel).toHaveBeenLastCalledWith('b')
  })

  test('a production connection that checks no certificate is not opened', async () => {
    store.settings.setSetting('connectionTags', { a: 'prod' })
    await expect(connect('a', { ssl: true, tls: { mode: 'insecure' } })).rejects.toThrow(
      '"require"',
    )
    // The connect was turned down before the worker was asked to open anything.
    expect(worker.kinds()).toEqual(['disconnect'])
    await connect('a', { ssl: false })
  })

  test('a tunnelled connection is dialled at its local end, but checked by its own name', async () => {
    store.settings.setSetting('connectionSsh', { a: { host: 'jump', user: 'me' } as never })
    await connect('a', { ssl: true })
    // The worker dials the tunnel's local end, while the certificate is still compared with the
    // database's real name. The retained config keeps the real host, not the forwarded one.
    expect(worker.received.at(-1)).toMatchObject({
      config: { host: '127.0.0.1', port: 40_000, tls: { servername: 'a.example' } },
    })
    expect(session.retainedSession?.config.host).toBe('a.example')
  })
})

describe('a lost connection', () => {
  // Runs after the outer setup, so every list of requests in this group begins with this
  // 'connect'.
  beforeEach(() => connect('a'))

  test('is opened once for all who met it, and only reads are sent again', async () => {
    // Holds of one kind are used up in order: the first for SELECT, the second for UPDATE, the
    // third for TABLE.
    const broken = [worker.hold('query'), worker.hold('query'), worker.hold('query')]
    const outcomes = Promise.allSettled([
      run('SELECT 1'),
      run('UPDATE t SET a = 1'),
      run('TABLE t'),
    ])
    broken[0]?.fail(lostConnection)
    broken[1]?.fail(lostConnection)
    // The push tells that the recovery is over. The third failure then finds another session in
    // place of the one it was sent on, and is sent again without a further connect: one from the
    // setup and one from the recovery make two.
    await expect.poll(() => push.mock.calls.length).toBe(1)
    broken[2]?.fail(lostConnection) // noticed only when all is well again
    const [read, write, late] = await outcomes
    expect(read).toMatchObject({ status: 'fulfilled', value: { command: 'a' } })
    expect(late).toMatchObject({ status: 'fulfilled', value: { command: 'a' } })
    expect(write).toMatchObject({
      reason: { message: expect.stringMatching(/may or may not have been applied\. Reconnected/) },
    })
    expect(worker.kinds().filter((kind) => kind === 'connect')).toHaveLength(2)
    expect(push).toHaveBeenCalledExactlyOnceWith('ketrel:conn:recovered', expect.anything())
  })

  test('with an open transaction repeats nothing', async () => {
    // Even a read isn't repeated here, because what ran before it in the transaction is gone and
    // the user has to learn of that.
    worker.hold('query').fail({ ...lostConnection, txnLost: true })
    await expect(run('SELECT 1')).rejects.toThrow('the transaction was rolled back by the server')
  })

  test('that cannot be opened again ends the session, once for all', async () => {
    const broken = [worker.hold('query'), worker.hold('query')]
    const outcomes = [run('SELECT 1'), run('SELECT 2')]
    worker.hold('connect').fail({ message: 'connect ECONNREFUSED' })
    // This statement had been sent, so the session wasn't idle, and the first failed attempt to
    // reopen gives it up without waiting for the network.
    broken[0]?.fail(lostConnection)
    await expect(outcomes[0]).rejects.toThrow('Connection terminated')
    // By now no session is left and no recovery is running, so this caller gets its own error
    // back, with neither a new attempt nor a second reset.
    broken[1]?.fail(lostConnection)
    await expect(outcomes[1]).rejects.toThrow('Connection terminated')
    expect(session.retainedSession).toBeUndefined()
    expect(push).toHaveBeenCalledExactlyOnceWith('ketrel:worker:reset', expect.any(String))
  })

  test('is not opened again through another SSH server, which would get its password', async () => {
    const through = (host: string) =>
      store.settings.setSetting('connectionSsh', { a: { host, user: 'me' } as never })
    through('jump')
    // The connect of the setup came before any SSH setting and used no tunnel. This one goes
    // through 'jump' and accounts for the single openTunnel call expected below.
    await connect('a')
    through('another')
    worker.hold('query').fail(lostConnection)
    await expect(run('SELECT 1')).rejects.toThrow('Connection terminated')
    expect(connections.tunnels.openTunnel).toHaveBeenCalledOnce()
    expect(push).toHaveBeenCalledExactlyOnceWith('ketrel:worker:reset', expect.any(String))
  })

  test('takes a statement along that is cancelled before it is opened again', async () => {
    // `unsent` says that the update never went out, so it could be sent again after the reconnect.
    // Only the cancel keeps it from running.
    worker.hold('query').fail({ ...lostConnection, unsent: true })
    const reconnecting = worker.hold('connect')
    const outcome = expect(run('UPDATE t SET a = 1')).rejects.toThrow('Cancelled')
    await expect.poll(() => worker.kinds().at(-1)).toBe('connect')
    await session.callWorker({ kind: 'cancel' }, 'cancelled')
    reconnecting.release()
    await outcome
    // The list has no 'cancel', since the worker had no statement to stop while it was
    // reconnecting. The update after this shows that the cancel doesn't outlast the statement it
    // was meant for.
    expect(worker.kinds()).toEqual(['connect', 'query', 'connect'])
    await run('UPDATE t SET a = 2')
  })

  test('takes an export along that is cancelled before it is opened again', async () => {
    worker.hold('exportQuery').fail({ ...lostConnection, unsent: true })
    const reconnecting = worker.hold('connect')
    const file = { format: 'csv', filePath: 'all.csv', jobId: 'all' } as const
    const request = { kind: 'exportQuery', sql: 'TABLE t', ...file } as const
    const outcome = expect(session.callWorker(request, 'exportDone')).rejects.toMatchObject({
      code: 'JOB_CANCELLED',
    })
    // The export must have failed and its reconnect begun before the cancel comes, or another path
    // would be tested.
    await expect.poll(() => worker.kinds().at(-1)).toBe('connect')
    const cancelled = session.callWorker({ kind: 'exportCancel', jobId: 'all' }, 'cancelled')
    reconnecting.release()
    await Promise.all([outcome, cancelled])
    expect(worker.kinds().filter((kind) => kind === 'exportQuery')).toHaveLength(1)
  })

  test('is found by a statement that is cancelled before it was sent, which then never runs', async () => {
    const trying = worker.hold('query')
    const outcome = expect(run('UPDATE t SET a = 1')).rejects.toThrow('Cancelled')
    await expect.poll(() => worker.kinds().at(-1)).toBe('query')
    await session.callWorker({ kind: 'cancel' }, 'cancelled')
    trying.fail({ ...lostConnection, unsent: true })
    await outcome
    // Here the worker still had the statement, so the cancel was passed on. The connection is
    // opened again all the same, but no second 'query' follows.
    expect(worker.kinds()).toEqual(['connect', 'query', 'cancel', 'connect'])
    await run('UPDATE t SET a = 2')
  })

  test('that ended while nobody used it is opened when they are back, or else by what they do next', async () => {
    session.noteEnd({ inTransaction: false })
    expect(push).toHaveBeenCalledExactlyOnceWith('ketrel:conn:asleep')
    worker.hold('sidebandQuery').fail(lostConnection)
    // An idle session survives a failed attempt for up to 30 seconds after the first failure,
    // unless the login is refused. The update below therefore still finds a session to open again.
    worker.hold('connect').fail({ message: 'connect ENETUNREACH' }) // the network isn't back yet
    await session.wake()
    await expect(run('UPDATE t SET a = 1')).resolves.toMatchObject({ command: 'a' })
    expect(push).toHaveBeenLastCalledWith('ketrel:conn:recovered', expect.anything())
  })

  test('whose login is refused by now is given up at once, and the page reads why', async () => {
    const title = 'The password was rejected'
    const diagnosis = { cause: 'password-rejected', field: 'password', title } as const
    // The diagnosis travels inside the message text and is read back from it during recovery. A
    // refused login ends the session even when it was idle, as waiting wouldn't help.
    const message = connectErrorMessage({ ...diagnosis, detail: '', fixes: [], raw: '' })
    worker.hold('sidebandQuery').fail(lostConnection)
    worker.hold('connect').fail({ message })
    await session.wake()
    expect(push).toHaveBeenCalledExactlyOnceWith('ketrel:worker:reset', message)
  })

  test('gives way when the user asks for another one meanwhile', async () => {
    worker.hold('query').fail(lostConnection)
    const reconnecting = worker.hold('connect')
    const statement = run('SELECT 1')
    await expect.poll(() => worker.kinds().at(-1)).toBe('connect')
    // Asked for while the reconnect is still held. Even if that succeeds, the epoch has changed,
    // so the SELECT isn't sent again and can't end up on b.
    const connecting = connect('b')
    reconnecting.release()
    await expect(statement).rejects.toThrow('Connection terminated')
    await connecting
    expect(session.retainedSession?.id).toBe('b')
  })

  test('is what the worker calls one, whatever the words of an error', async () => {
    // It reads like a broken connection but lacks the `fatal` mark, so no recovery starts and the
    // connect of the setup stays the only one.
    worker.hold('query').fail({ message: 'read ECONNRESET' })
    await expect(run('SELECT 1')).rejects.toThrow('ECONNRESET')
    expect(worker.kinds().filter((kind) => kind === 'connect')).toHaveLength(1)
  })
})

test('a read-only connection is never sent what would change something', async () => {
  await connect('a', { readOnly: true })
  const updates = [{ sql: 'UPDATE t SET a = 1' }]
  const edits = { kind: 'commitEditBatch', connectionGen: 1, updates } as const
  await expect(session.callWorker(edits, 'editBatchResult')).rejects.toThrow('Read-only connection')
  // Let through, this would switch off the read-only default in the session itself. It is stopped
  // before the worker, and the same statement runs on b, which isn't read-only.
  await expect(run('SET default_transaction_read_only = off')).rejects.toThrow(
    'Read-only connection',
  )
  expect(worker.kinds()).toEqual(['connect'])
  await connect('b')
  await run('SET default_transaction_read_only = off')
})

test('closing stops the running statement before it disconnects', async () => {
  await connect('a')
  // Never settled, so the update is still running when the session ends. Closing has to cancel it
  // and can't wait for its answer.
  worker.hold('query')
  void run('UPDATE t SET a = 1')
  await expect.poll(() => worker.kinds()).toContain('query')
  await session.end()
  expect(worker.kinds()).toEqual(['connect', 'query', 'cancel', 'disconnect'])
})

function connect(id: string, details: object = {}) {
  const config = ConnectionConfig.parse({
    id,
    name: id,
    host: `${id}.example`,
    port: 5432,
    password: 'secret',
    ...details,
  })
  // Every change of connection goes through this queue, which lets overlapping connects wait or
  // give way to one another.
  return session.serializeSessionChange(() => session.establishSession(config))
}

async function run(sql: string) {
  return (await session.callWorker({ kind: 'query', sql }, 'queryResult')).result
}

/**
 * These fields are spread into the worker's 'error' answer, so their names must be the ones that
 * the session reads.
 */
interface Failure {
  message: string
  info?: object
  fatal?: typeof CONNECTION_LOST
  txnLost?: boolean
  unsent?: true
}
/**
 * `fatal` makes this a lost connection; the message serves only to recognise it in the tests.
 */
const lostConnection: Failure = { message: 'Connection terminated', fatal: CONNECTION_LOST }

// Answers everything at once, except for requests that a test holds back.
class ScriptedWorker {
  readonly received: WorkerRequestInput[] = []
  readonly #held: { kind: string; outcome: Promise<Failure | undefined> }[] = []
  #connectedTo = ''

  kinds() {
    return this.received.map(({ kind }) => kind)
  }

  /** The next request of this kind waits for its outcome. */
  hold(kind: string) {
    // The promise runs its callback at once, so the real resolver has replaced this one before
    // `hold` returns.
    let settle: (failure?: Failure) => void = () => {}
    const outcome = new Promise<Failure | undefined>((resolve) => (settle = resolve))
    this.#held.push({ kind, outcome })
    return { fail: (failure: Failure) => settle(failure), release: () => settle() }
  }

  readonly request = async (request: WorkerRequestInput): Promise<WorkerAnswer> => {
    // Noted before any waiting, so a held request is listed too and tests can poll for its
    // arrival.
    this.received.push(request)
    const index = this.#held.findIndex(({ kind }) => kind === request.kind)
    // Taken out of the list before the wait, so each hold catches one request, and a repeat of
    // that kind is answered at once unless another hold is left.
    const failure = index < 0 ? undefined : await this.#held.splice(index, 1)[0]?.outcome
    const { id } = request
    if (failure) return { kind: 'error', id, ...failure }
    switch (request.kind) {
      case 'connect':
        // Reached only when the connect wasn't failed, so a failed one leaves the earlier id.
        this.#connectedTo = request.config.id
        return { kind: 'connected', id, serverVersion: '18', engine: 'postgres', connectionGen: 1 }
      case 'ping':
        return { kind: 'ping', id, echo: request.message, timestamp: 0 }
      case 'query': {
        const result = { columns: [], rows: [], rowCount: 0, durationMs: 0 }
        return { kind: 'queryResult', id, result: { ...result, command: this.#connectedTo } }
      }
      case 'cancel':
      case 'exportCancel':
        return { kind: 'cancelled', id, delivered: true }
      // Answers what no test reads closely, 'disconnect' and 'connectCancel' among them.
      default:
        return { kind: 'disconnected', id }
    }
  }
}
