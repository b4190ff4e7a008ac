// The one active session with a database, and the one road by which the application process reaches the
// worker. A request waits for connects and disconnects in progress, is refused where a read-only
// connection must not run it, and outlives a lost connection where that is safe.

import { randomUUID } from 'node:crypto'
import type { ConnectionConfig, ConnectionEngine } from '../../shared/connections/connection-config'
import type { Pooling } from '../../shared/connections/pooling'
import { opensFile } from '../../shared/engines/engine-facts'
import type { WorkerRequestInput, WorkerRequestKind } from '../../shared/protocol/worker-request'
import type { WorkerReply } from '../../shared/protocol/worker-response'
import { openedRows } from '../../shared/results/open-rows'
import type { SendRowsAhead } from '../../shared/results/packed-rows'
import { errorText } from '../../shared/errors/error-text'
import { sameConnection } from '../../shared/recovery/same-target'
import { isSameTunnel, type SshAddress } from '../../shared/settings/settings-secrets'
import { assertAllowedOnReadOnly } from '../../shared/sql/assert-allowed-on-read-only'
import { readAsSession } from '../../shared/sql/sql-reading'
import type { PushToPage } from '../app-context'
import type { ConnectionServices, LocalEnd } from '../connections/connection-services'
import { recoveryPolicy } from '../connections/recovery-policy'
import { logger } from '../log/logger'
import type { SettingsStore, Vault } from '../store/store'
import type { WorkerSupervisor } from '../worker/worker-supervisor'
import { ConnectionRecovery, type RecoverableSession } from './connection-recovery'
import { assertNothingLacks } from './lacking-state'
import { noteHiddenSettings, noteHiddenUses } from './note-hidden-uses'
import { prepareConnection } from './prepare-connection'
import type { Ask } from './routine-texts'
import { SessionGate } from './session-gate'
import { SessionSettings, type SessionSetting } from './session-settings'
import type { StatementOrigin } from './statement-origin'
import { isLostConnection, workerFailure } from './worker-failure'

/** The open session, with what is needed to open it again. Each opening makes a new record. */
export interface RetainedSession {
  readonly id: string
  /** As sent to the worker, secrets included, but with the connection's own host and port. */
  readonly config: ConnectionConfig
  readonly tunnelled: boolean
  readonly sshServer?: SshAddress | undefined // the server that the password was sent through
  readonly engine: ConnectionEngine
  readonly serverVersion: string
  readonly pooling?: Pooling | undefined
}

/** Where the session leads, to be compared with where another one does. */
export function targetOf(session: RetainedSession | undefined) {
  return session && { ...session.config, tunnel: session.sshServer ?? null }
}

export type Connected = Extract<WorkerReply, { kind: 'connected' }>

type WithoutId<Request> = Request extends unknown ? Omit<Request, 'id'> : never
/** A request as its sender writes it. `callWorker` adds the id. */
export type SentRequest = WithoutId<WorkerRequestInput>
export type CallWorker = DatabaseSession['callWorker']

export interface SessionParts {
  readonly worker: Pick<WorkerSupervisor, 'request'>
  readonly settings: Pick<SettingsStore, 'read'>
  readonly vault: Pick<Vault, 'getFullSshConfig'>
  readonly connections: ConnectionServices
  readonly push: PushToPage
}

// Requests that connecting and disconnecting send themselves, so they must not wait for the end of either.
const SESSION_PLUMBING_KINDS: ReadonlySet<WorkerRequestKind> = new Set<WorkerRequestKind>([
  'connect',
  'disconnect',
  'testConnect',
  'ping',
])

// Requests that open a session of their own, or are about every session from now on.
const OWN_SESSION_KINDS: ReadonlySet<WorkerRequestKind> = new Set<WorkerRequestKind>([
  'compareQuery',
  'compareSchema',
  'compareCancel',
  'exportRows',
  'setStatementTimeout',
])

const LOOK_UP = { kind: 'sidebandQuery', sql: 'SELECT 1', timeoutMs: 5_000 } as const

export class DatabaseSession implements RecoverableSession {
  readonly #parts: SessionParts
  readonly #gate = new SessionGate()
  readonly #recovery = new ConnectionRecovery(this)
  #retained: RetainedSession | undefined
  #epoch = 0
  #changeEpoch = 0 // of the connect or disconnect under way
  #left: RetainedSession | undefined // the session that the user is leaving by it
  #openingTunnel: string | undefined
  #isConnecting = false
  #settings: SessionSettings | undefined
  /** The last session, when it ended without the user's doing and none has taken its place. */
  #lost:
    | { readonly session: RetainedSession; readonly settings: SessionSettings | undefined }
    | undefined

  constructor(parts: SessionParts) {
    this.#parts = parts
  }

  get retainedSession(): RetainedSession | undefined {
    return this.#retained
  }

  get sessionEpoch(): number {
    return this.#epoch
  }

  get isReadOnly(): boolean {
    return this.#retained?.config.readOnly === true
  }

  /**
   * Returns the connection of the statement that is about to be sent; undefined without a session. Waits like the
   * statement itself for connects and disconnects in progress, so that both mean the same connection. Rejects like
   * it when another one was opened meanwhile.
   */
  async origin(): Promise<StatementOrigin | undefined> {
    await this.#settledOnSame()
    if (!this.#retained) return undefined
    const { id, config, engine } = this.#retained
    const tag = this.#parts.settings.read().connectionTags[id]
    return { connectionId: id, connectionName: config.name, user: config.user, engine, tag }
  }

  /** Runs a connect or disconnect after those before it. Every other request waits until they are over. */
  serializeSessionChange<Outcome>(change: () => Promise<Outcome>): Promise<Outcome> {
    // Not queued, so that a connect or a recovery in progress gives way to what the user wants.
    const epoch = ++this.#epoch
    this.#left ??= this.#retained ?? this.#lost?.session
    if (this.#openingTunnel) this.#parts.connections.tunnels.closeTunnel(this.#openingTunnel)
    if (this.#isConnecting) {
      void this.#parts.worker.request({ kind: 'connectCancel', id: randomUUID() })
    }
    return this.#gate.serialize(async () => {
      this.#changeEpoch = epoch
      try {
        return await change()
      } finally {
        if (this.#epoch === epoch) this.#left = undefined
      }
    })
  }

  /**
   * Sends a request to the worker, once more after a lost connection if that is safe. Rejects with the
   * worker's error, or with one that says why the request was not sent again. A request sent again also sends
   * its rows ahead from the beginning.
   */
  async callWorker<Kind extends WorkerReply['kind']>(
    request: SentRequest,
    expected: Kind,
    onRowsAhead?: SendRowsAhead,
  ): Promise<Extract<WorkerReply, { kind: Kind }>> {
    if (OWN_SESSION_KINDS.has(request.kind)) await this.settled()
    else if (!SESSION_PLUMBING_KINDS.has(request.kind)) await this.#settledOnSame()
    if (this.#retained?.config.readOnly) assertAllowedOnReadOnly(request, this.#retained.engine)
    const engine = this.#retained?.engine
    const policy = () => recoveryPolicy(request, engine)
    if (this.#lost && !this.#retained && policy() !== 'none') {
      throw new Error('The connection to the database is lost. Nothing was sent.')
    }
    const epoch = this.#epoch
    return this.#recovery.run(request, policy, async () => {
      while (this.#settings) {
        const checked = this.#settings
        await assertNothingLacks(checked, request, this.#ask)
        if (checked === this.#settings || SESSION_PLUMBING_KINDS.has(request.kind)) break
        // Another session took the place of this one during the check.
        await this.settled()
        if (this.#epoch !== epoch) throw new Error('The connection was changed. Nothing was sent.')
      }
      return this.#send(request, expected, onRowsAhead)
    })
  }

  /** Waits until no connect or disconnect is under way. */
  async settled(): Promise<void> {
    while (!this.#gate.isSettled) await this.#gate.settled()
  }

  /** Rejects when another database is open then: what was sent meanwhile was meant for the one that was left. */
  async #settledOnSame(): Promise<void> {
    const left = this.#left
    while (!this.#gate.isSettled) await this.#gate.settled()
    if (!left || !this.#retained) return
    if (!sameConnection(targetOf(left), targetOf(this.#retained))) {
      throw new Error('The connection changed meanwhile, so this was not sent.')
    }
  }

  async #send<Kind extends WorkerReply['kind']>(
    request: SentRequest,
    expected: Kind,
    onRowsAhead?: SendRowsAhead,
  ): Promise<Extract<WorkerReply, { kind: Kind }>> {
    const reply = await this.#parts.worker.request({ ...request, id: randomUUID() }, onRowsAhead)
    if (reply.kind === 'error') {
      // An error message does not tell the page that the transaction was aborted or has ended.
      if (reply.txnState) {
        this.#settings?.noteFailure(reply.txnState)
        this.#parts.push('ketrel:txn:state', reply.txnState)
      }
      throw workerFailure(reply)
    }
    if (reply.kind !== expected) {
      throw new Error(`unexpected worker response: ${reply.kind} (expected ${expected})`)
    }
    this.#settings?.noteAnswer(request, reply)
    if (reply.kind === 'connected' && request.kind === 'connect') {
      readAsSession(reply.engine, reply.backslashEscapes)
    } else if (reply.kind === 'queryResult' && request.kind === 'query' && this.#retained) {
      readAsSession(this.#retained.engine, reply.result.backslashEscapes)
    }
    return reply as Extract<WorkerReply, { kind: Kind }>
  }

  /**
   * Connects. Only to be called within `serializeSessionChange`. After a failure no session is left,
   * neither here nor in the worker.
   */
  async establishSession(saved: ConnectionConfig): Promise<Connected> {
    const { settings, vault, connections } = this.#parts
    const { tunnels } = connections
    const epoch = this.#changeEpoch
    const assertStillWanted = () => {
      if (this.#epoch !== epoch) throw new Error('The connect was cancelled.')
    }
    let ssh: ReturnType<Vault['getFullSshConfig']> = null
    try {
      assertStillWanted()
      const current = settings.read()
      ssh = vault.getFullSshConfig(saved.id, current.connectionSsh)
      if (this.#retained) tunnels.closeTunnel(this.#retained.id)
      tunnels.closeTunnel(saved.id) // every connect gets a fresh one
      const preparation = { config: saved, settings: current, ssh, tunnelId: saved.id }
      const prepared = await this.#whileOpeningTunnel(saved.id, () =>
        prepareConnection(connections, preparation),
      )
      assertStillWanted()
      const connected = await this.#connect(prepared.dialled)
      assertStillWanted()
      const sshServer = ssh ? { host: ssh.host, port: ssh.port, user: ssh.user } : undefined
      this.#retain({ ...prepared, sshServer }, connected)
      const lost = this.#lost
      const isBack = sameConnection(targetOf(lost?.session), targetOf(this.#retained))
      // A role is not restored, since the page shows the login's own after a connect.
      const before = isBack ? lost?.settings : undefined
      await this.#restoreSettings(before, connected.engine, { withRole: false })
      this.#lost = undefined
      return connected
    } catch (error) {
      const forwardError = ssh ? tunnels.tunnelForwardError(saved.id) : undefined
      await this.#cleanUpAfterFailedConnect(saved.id)
      throw await connections.diagnosedError({
        error,
        config: saved,
        ssh: ssh ?? undefined,
        forwardError,
      })
    }
  }

  /**
   * Disconnects. Only to be called within `serializeSessionChange`. The session is forgotten first, so
   * it is gone even when this fails.
   */
  async disconnect(): Promise<void> {
    const id = this.#retained?.id
    this.#retained = undefined
    this.#lost = undefined
    try {
      await this.callWorker({ kind: 'disconnect' }, 'disconnected')
    } finally {
      if (id) this.#parts.connections.tunnels.closeTunnel(id)
    }
  }

  /** Ends the session when nobody is left to use it. A statement that still runs is stopped. */
  async end(): Promise<void> {
    if (!this.#retained) return
    const cancelled = this.callWorker({ kind: 'cancel' }, 'cancelled')
    const disconnected = this.serializeSessionChange(() => this.disconnect())
    await Promise.allSettled([cancelled, disconnected])
  }

  /** Forgets the session and closes its tunnel, without a word to the worker. */
  clearSession(): void {
    const id = this.#retained?.id
    this.#retained = undefined
    if (id) this.#parts.connections.tunnels.closeTunnel(id)
  }

  /** Gives up a session that cannot be opened again. */
  lose(reason: string): void {
    logger.error('[ketrel] connection unrecoverable:', reason)
    this.forget()
  }

  /** Forgets a session that ended without the user's doing, and tells the page. */
  forget(): void {
    if (this.#retained) {
      this.#lost = { session: this.#retained, settings: this.#settings }
    }
    this.clearSession()
    this.#parts.push('ketrel:worker:reset')
  }

  async isLost(): Promise<boolean> {
    return this.#send(LOOK_UP, 'queryResult').then(() => false, isLostConnection)
  }

  /** Recovers from a loss that no request has met. The page would go on showing the transaction that died with it. */
  async recoverFromLoss(): Promise<void> {
    // The page learns of a failure from the events that the recovery sends.
    await this.callWorker(LOOK_UP, 'queryResult').catch(() => {})
  }

  reopen(lost: RetainedSession): Promise<void> {
    const epoch = this.#epoch
    const assertStillWanted = () => {
      if (this.#epoch !== epoch || this.#retained !== lost) {
        throw new Error('The connection was changed while it was being restored.')
      }
    }
    return this.#gate.serialize(async () => {
      assertStillWanted()
      const localEnd = lost.tunnelled ? await this.#reopenTunnel(lost) : undefined
      assertStillWanted()
      const connected = await this.#connect({ ...lost.config, ...localEnd })
      // Before all that waits.
      await this.#restoreSettings(this.#settings, connected.engine, { withRole: true })
      if (this.#retained !== lost) throw new Error('The worker ended right after it reconnected.')
      this.#retain(lost, connected)
      const { serverVersion, engine, connectionGen = 0 } = connected
      logger.info(
        `[ketrel] reconnected to ${lost.config.host}:${lost.config.port} (generation ${connectionGen})`,
      )
      this.#parts.push('ketrel:conn:recovered', {
        serverVersion,
        engine,
        connectionGen,
        attempts: 1,
        connectionId: lost.id,
      })
    })
  }

  /** Sends the settings to the new session, which knows then what it lacks of the one before. */
  async #restoreSettings(
    before: SessionSettings | undefined,
    engine: ConnectionEngine,
    { withRole }: { withRole: boolean },
  ): Promise<void> {
    const settings = (this.#settings = new SessionSettings(
      engine,
      before,
      this.#retained?.config.database,
    ))
    const set = before?.lasting.filter(({ isOfPage }) => withRole || !isOfPage) ?? []
    try {
      const lacking: SessionSetting[] = []
      for (const setting of set) {
        const { request, isRepeatable, isLacking } = setting
        if (isLacking || !isRepeatable) {
          lacking.push(setting)
          continue
        }
        await this.#send(request, 'queryResult').catch((error: unknown) => {
          if (isLostConnection(error)) throw error
          lacking.push({ ...setting, failure: errorText(error) })
        })
      }
      for (const setting of lacking) settings.noteLacking(setting)
      if (engine === 'mysql' || engine === 'postgres' || opensFile(engine)) {
        await noteHiddenUses(settings, set, before?.calls ?? new Map(), engine, this.#ask)
        if (before) await noteHiddenSettings(settings, before, engine, this.#ask)
      }
    } catch (error) {
      this.#settings = before // for the next attempt
      throw error
    }
  }

  /** Reads in the user's session, for ourselves. */
  readonly #ask: Ask = async (sql, params) => {
    const request = { kind: 'query', sql, params, internal: true } as const
    return openedRows((await this.#send(request, 'queryResult')).result.rows)
  }

  async #reopenTunnel({ id, config, sshServer }: RetainedSession): Promise<LocalEnd> {
    const { host, port } = config
    const { settings, vault, connections } = this.#parts
    const ssh = vault.getFullSshConfig(id, settings.read().connectionSsh)
    if (!ssh) throw new Error(`ssh config for ${id} is gone — reconnect manually`)
    if (!isSameTunnel(sshServer, ssh)) {
      throw new Error(`ssh config for ${id} has changed — reconnect manually`)
    }
    connections.tunnels.closeTunnel(id)
    return this.#whileOpeningTunnel(id, () =>
      connections.tunnels.openTunnel({ id, ssh, host, port }),
    )
  }

  async #whileOpeningTunnel<Outcome>(id: string, open: () => Promise<Outcome>): Promise<Outcome> {
    this.#openingTunnel = id
    try {
      return await open()
    } finally {
      this.#openingTunnel = undefined
    }
  }

  async #connect(config: ConnectionConfig): Promise<Connected> {
    const statementTimeoutMs = this.#parts.settings.read().queryTimeoutMs
    this.#isConnecting = true
    try {
      return await this.callWorker({ kind: 'connect', config, statementTimeoutMs }, 'connected')
    } finally {
      this.#isConnecting = false
    }
  }

  #retain(
    { config, tunnelled, sshServer }: Pick<RetainedSession, 'config' | 'tunnelled' | 'sshServer'>,
    { engine, serverVersion, pooling }: Connected,
  ): void {
    const server = { engine, serverVersion, pooling }
    this.#retained = { id: config.id, config, tunnelled, sshServer, ...server }
  }

  async #cleanUpAfterFailedConnect(connectionId: string): Promise<void> {
    this.clearSession()
    this.#parts.connections.tunnels.closeTunnel(connectionId)
    await this.callWorker({ kind: 'disconnect' }, 'disconnected').catch(() => {
      // What matters to the user is why the connect failed.
    })
  }
}
