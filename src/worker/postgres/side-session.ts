// Where do the application's own reads run beside the user's statements? On a second session, which is opened again
// when the server has closed it, so that the user's transaction neither waits nor ends for a read of ours.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import type { Pooling } from '../../shared/connections/pooling'
import { beforeSending } from '../../shared/errors/connection-lost'
import { errorInfoOf } from '../../shared/errors/error-info'
import { errorText } from '../../shared/errors/error-text'
import { isServerAnswer } from '../../shared/errors/server-answer'
import { settledWithin } from '../settled-within'
import { NO_SESSION_BESIDE } from '../statement-refusals'
import type { Turns } from '../turns'
import { dial, type DialedSession } from './dial'
import { PostgresSession, type SessionOwner } from './session'
import type { SessionReadiness } from './session-readiness'

/** The sessions of one connect. */
export interface OpenSessions {
  readonly primary: PostgresSession
  aux: PostgresSession | undefined // the connection clears it when the server has closed it
  auxRefusedAt: number | undefined // when the login had no further session left
  /** The second session, while it still logs in. */
  opening?: Promise<PostgresSession | undefined> | undefined
  /** Another connection has taken them over. */
  isHandedOver?: boolean
  readonly primaryTurns: Turns
  readonly usesTls: boolean
  readonly pooling: Pooling | undefined
}

/** What the side session needs of the connection, which outlives the sessions of each connect. */
export interface SideSessionHost {
  readonly readiness: SessionReadiness
  config(): ConnectionConfig
  owner(): SessionOwner
  /** Undefined when the connection is closed or lost. */
  sessions(): OpenSessions | undefined
  /** The same, but fails with the reason. */
  current(): OpenSessions
  /** Hears when the server closes the session. */
  watch(session: PostgresSession): void
  /** Runs a job on the user's session, for a login that may have no second one. */
  withIdlePrimary<Outcome>(job: (primary: PostgresSession) => Promise<Outcome>): Promise<Outcome>
}

export class SideSession {
  #tail: Promise<unknown> = Promise.resolve()

  constructor(private readonly connection: SideSessionHost) {}

  /**
   * Runs jobs on the side session one after another; a failure concerns only its own caller. `isRead`: it may
   * run again when the server closes the session meanwhile.
   */
  use<Outcome>(
    job: (aux: PostgresSession) => Promise<Outcome>,
    { isRead = false } = {},
  ): Promise<Outcome> {
    const outcome = this.#tail.then(async () => {
      const attempt = async () => {
        const aux = await beforeSending(() => this.#checkOut(isRead))
        if (!aux) return this.connection.withIdlePrimary(job)
        return job(aux).catch((error: unknown) => {
          const sessions = this.connection.sessions()
          const isLostAlone = sessions !== undefined && sessions.aux !== aux
          throw isLostAlone && !isServerAnswer(errorInfoOf(error)) ? new AuxLostError() : error
        })
      }
      return attempt().catch((error: unknown) => {
        if (isRead && error instanceof AuxLostError) return attempt()
        throw error
      })
    })
    this.#tail = outcome.catch(() => {})
    return outcome
  }

  /** Takes the second session of a connect as soon as it has logged in. */
  expect(sessions: OpenSessions, opening: Promise<PostgresSession | undefined>): void {
    const { connection } = this
    sessions.opening = opening
    void opening.then((aux) => {
      sessions.opening = undefined
      if (sessions.isHandedOver) return
      if (connection.sessions() !== sessions) return void aux?.end()
      sessions.aux = aux
      sessions.auxRefusedAt = aux ? undefined : Date.now()
      if (aux) connection.watch(aux)
    })
  }

  /** Undefined when the login may have no further session. */
  async #checkOut(isRead: boolean): Promise<PostgresSession | undefined> {
    const sessions = this.connection.current()
    if (sessions.opening) {
      // The user's session is there already, but their first statement would wait behind a long read.
      await sessions.opening
      return this.#checkOut(isRead)
    }
    if (sessions.aux) {
      try {
        await this.connection.readiness.ensure(sessions.aux, () => isRead)
        return sessions.aux
      } catch (error) {
        if (sessions.aux) throw error // the session still exists, so the error is the server's
      }
    }
    // Servers and proxies close sessions that were idle for long. The user's transaction must not end for that.
    if (sessions.auxRefusedAt === undefined) return this.#add(this.connection.current())
    if (Date.now() - sessions.auxRefusedAt >= REFUSAL_HOLDS_MS) {
      sessions.auxRefusedAt = Date.now()
      void this.#add(sessions).catch(() => {}) // nobody waits for it
    }
    return undefined
  }

  async #add(sessions: OpenSessions): Promise<PostgresSession | undefined> {
    const { connection } = this
    const aux = await this.#open(sessions)
    const { primary } = sessions
    // On a line that has stalled there is no second session either, and the transaction has to outlive that.
    if (!aux && primary.holdsTransaction) throw new Error(NO_SESSION_BESIDE)
    if (!aux && connection.sessions() === sessions && !primary.isBusy) {
      // A dead line has taken the user's session along, and then the whole connection is opened anew.
      await connection.readiness.probe(primary)
      connection.current()
    }
    if (connection.sessions() === sessions) {
      sessions.aux = aux
      sessions.auxRefusedAt = aux ? undefined : Date.now()
      if (aux) connection.watch(aux)
      return aux
    }
    void aux?.end()
    throw new Error('The connection was closed meanwhile.')
  }

  async #open({ usesTls, pooling }: OpenSessions): Promise<PostgresSession | undefined> {
    const { readiness } = this.connection
    const dialing = dial(this.connection.config(), 'ketrel-aux', { allowTls: usesTls })
    const aux = await this.prepare(dialing)
    try {
      if (aux) await readiness.runBootstrapSql(aux, pooling)
      if (aux) await readiness.applyTimeout(aux)
      return aux
    } catch (error) {
      await aux?.end()
      throw error
    }
  }

  /**
   * Undefined when there is no second session to be had: the server refuses or closes it, or a pooler has none left
   * and lets it wait. The user's own session does without.
   */
  async prepare(
    dialing: Promise<DialedSession>,
    first: Promise<unknown> = Promise.resolve(),
  ): Promise<PostgresSession | undefined> {
    const { readiness } = this.connection
    let aux: PostgresSession | undefined
    let isGivenUp = false
    const preparing = dialing.then(async (dialed) => {
      aux = new PostgresSession('aux', dialed, this.connection.owner())
      if (isGivenUp) aux.destroy()
      else await readiness.prepare(aux)
    })
    preparing.catch(() => {}) // it may fail while the first is still waited for
    await first.catch(() => {})
    try {
      const withinMs = SECOND_SESSION_WITHIN_MS + readiness.loginMs
      if (!(await settledWithin(withinMs, preparing))) throw new Error(`no answer in ${withinMs}ms`)
      await preparing
      return aux
    } catch (error) {
      isGivenUp = true
      aux?.destroy()
      console.error(`[ketrel] no second postgres session: ${errorText(error)}`)
      return undefined
    }
  }
}

const REFUSAL_HOLDS_MS = 60_000
const SECOND_SESSION_WITHIN_MS = 3_000

/** Only the side session is gone: the connection stands, and must not be opened anew for it. */
class AuxLostError extends Error {
  constructor() {
    super('The server closed the session in which this ran. It may or may not have taken effect.')
  }
}
