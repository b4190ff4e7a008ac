// The one connection that the user works on: which engine it has, and the driver that holds it.

import type {
  ConnectionConfig,
  ConnectionEngine,
  ConnectResult,
} from '../shared/connections/connection-config'
import type { WorkerRequestKind } from '../shared/protocol/worker-request'
import type { EngineDriver, SqlEngineDriver } from './driver'
import { takeTried } from './tried-connection'
import { createDriver, isSqlDriver, type DriverOf } from './engines'

export class OpenSession {
  // Kept from one connection to the next: a driver remembers its statement timeout and its listeners.
  readonly #drivers = new Map<ConnectionEngine, EngineDriver>()
  #engine: ConnectionEngine | undefined
  // Counts the successful connects. It starts at the current time, so that an edit prepared under an
  // earlier worker never fits a connection of this one.
  #connectionGen = Date.now()
  #connecting: AbortController | undefined

  async connect(config: ConnectionConfig, statementTimeoutMs?: number): Promise<ConnectResult> {
    const connecting = new AbortController()
    this.#connecting = connecting
    try {
      return await this.#connect(config, statementTimeoutMs, connecting.signal)
    } catch (error) {
      throw connecting.signal.aborted ? connecting.signal.reason : error
    } finally {
      this.#connecting = undefined
    }
  }

  /** False when none is under way. */
  cancelConnect(): boolean {
    this.#connecting?.abort(new Error('The connect was cancelled.'))
    return this.#connecting !== undefined
  }

  async #connect(
    config: ConnectionConfig,
    statementTimeoutMs: number | undefined,
    signal: AbortSignal,
  ): Promise<ConnectResult> {
    await this.disconnect()
    const { engine } = config
    const driver = this.driver(engine)
    signal.throwIfAborted()
    const tried = takeTried(config)
    const serverVersion = await driver.connect(config, statementTimeoutMs, signal, tried)
    void tried?.disconnect() // closes what was not taken over
    this.#engine = engine
    this.#connectionGen++
    if (isSqlDriver(driver)) driver.setConnectionGen(this.#connectionGen)
    const { pooling, backslashEscapes, usesTls } = driver as EngineDriver
    const connectionGen = this.#connectionGen
    return {
      serverVersion,
      engine,
      connectionGen,
      ...(pooling && { pooling }),
      ...(backslashEscapes !== undefined && { backslashEscapes }),
      ...(usesTls !== undefined && { usesTls }),
    }
  }

  async disconnect(): Promise<void> {
    this.#engine = undefined
    await Promise.allSettled([...this.#drivers.values()].map((driver) => driver.disconnect()))
  }

  /** The driver of an engine, whether or not it holds the session. */
  driver<Name extends ConnectionEngine>(engine: Name): DriverOf<Name> {
    let driver = this.#drivers.get(engine)
    if (!driver) this.#drivers.set(engine, (driver = createDriver(engine)))
    return driver as DriverOf<Name>
  }

  /** Undefined when no session is open, or none that speaks SQL. */
  get sql(): SqlEngineDriver | undefined {
    const driver: EngineDriver | undefined = this.#engine && this.driver(this.#engine)
    return isSqlDriver(driver) ? driver : undefined
  }

  get engine(): ConnectionEngine | undefined {
    return this.#engine
  }

  /** Refuses the request unless the open session speaks SQL. */
  requireSql(kind: WorkerRequestKind): SqlEngineDriver {
    if (!this.sql) throw this.unsupported(kind)
    return this.sql
  }

  /** Refuses the request unless the open session is of this engine. */
  require<Name extends ConnectionEngine>(engine: Name, kind: WorkerRequestKind): DriverOf<Name> {
    if (this.#engine !== engine) throw this.unsupported(kind)
    return this.driver(engine)
  }

  unsupported(kind: WorkerRequestKind): Error {
    if (!this.#engine) return new Error('No database is open. Connect, and try again.')
    return new Error(`${kind} is not supported on ${this.#engine} engine`)
  }
}
