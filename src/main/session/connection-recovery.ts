// When the connection to the database breaks under a request, the session is opened anew once for all
// requests that met the dead connection. Each is then sent again only if that can do no harm.

import { readConnectError } from '../../shared/connections/connect-error'
import { isLoginRefused } from '../../shared/connections/login-refused'
import { errorText } from '../../shared/errors/error-text'
import type { Loss } from '../../shared/errors/loss'
import { NOT_RERUN, NOT_SENT, TRANSACTION_LOST } from '../../shared/errors/may-have-committed'
import { requestFacts, type RecoveryPolicy } from '../../shared/protocol/request-facts'
import type { SentRequest } from '../../shared/protocol/worker-request'
import type { WorkerReply } from '../../shared/protocol/worker-response'
import { logger } from '../log/logger'
import { isLostConnection, isTxnLost, isUnsent } from './worker-failure'
import type { RetainedSession } from './database-session'

export interface RecoverableSession {
  readonly retainedSession: RetainedSession | undefined
  /** Changes as soon as the user asks for another connection, or for none. */
  readonly sessionEpoch: number
  /** Asks the worker, which answers at once for a connection that it knows to be dead. */
  isLost(): Promise<boolean>
  /**
   * Opens the same session again, behind any change that the user asked for.
   */
  reopen(lost: RetainedSession): Promise<void>
  /** Gives the session up. `failure`: why it could not be opened again. */
  forget(failure: string): void
}

// After the computer slept. Until then the screen stays, and what the user does next tries again.
const NETWORK_IS_BACK_WITHIN_MS = 30_000
const CHECK_FIRST = 'check the data before trying again'

export class NotReplayedError extends Error {
  override readonly name = 'NotReplayedError'
  readonly loss: Loss

  constructor(cause: Error, reconnected: boolean) {
    const [what, next] = isTxnLost(cause)
      ? [TRANSACTION_LOST, CHECK_FIRST]
      : isUnsent(cause)
        ? [NOT_SENT, 'try again']
        : [NOT_RERUN, CHECK_FIRST]
    super(`${what}${reconnected ? ` Reconnected: ${next}.` : ''} (${cause.message})`, { cause })
    this.loss = what === NOT_RERUN ? 'maybe-applied' : 'undone'
  }
}

export class ConnectionRecovery {
  #running: Promise<boolean> | undefined
  /** The last transaction that died with its connection. `untold` is its error until the user has read it. */
  #lostTransaction:
    { readonly on: RetainedSession | undefined; readonly epoch: number; untold?: Error } | undefined
  /** Of the attempts to open a session again. */
  #firstFailure: { readonly on: RetainedSession; readonly at: number } | undefined

  constructor(private readonly session: RecoverableSession) {}

  /** Opens a session again that no request has missed yet. */
  async wake(): Promise<void> {
    await this.#recover(this.session.retainedSession, { wasIdle: true })
  }

  async run<Answer extends WorkerReply>(
    request: SentRequest,
    judge: () => RecoveryPolicy,
    send: () => Promise<Answer>,
  ): Promise<Answer> {
    const { retainedSession: sentOn, sessionEpoch: epoch } = this.session
    const untold = this.#takeUntoldLoss(request)
    if (untold) throw new NotReplayedError(untold, sentOn !== this.#lostTransaction?.on)
    try {
      const answer = await send()
      if (tellsFailure(answer)) await this.#noteToldLoss(sentOn, epoch)
      return answer
    } catch (error) {
      // When the user has left the connection meanwhile, there is nothing to recover.
      const isOurs = () => this.session.sessionEpoch === epoch
      const policy = isLostConnection(error) && isOurs() ? judge() : 'none'
      if (policy === 'none') throw error
      logger.warn(`[ketrel] ${request.kind} hit a dead connection — reconnecting`, error)
      if (isTxnLost(error)) {
        if (this.#lostTransaction?.on !== sentOn) {
          this.#lostTransaction = { on: sentOn, epoch, untold: error as Error }
        }
        this.#takeUntoldLoss(request)
      }
      const reconnected = await this.#recover(sentOn, { wasIdle: isUnsent(error) })
      if (isTxnLost(error)) throw new NotReplayedError(error as Error, reconnected)
      const mayRun = policy === 'retry' || (policy === 'retry-unsent' && isUnsent(error))
      if (reconnected && mayRun && isOurs()) return send()
      const isKnown = reconnected || isUnsent(error) // else only the page can tell a read from a change
      if (policy !== 'retry' && isKnown) throw new NotReplayedError(error as Error, reconnected)
      throw error
    }
  }

  // Returns the error of a lost transaction that the user has not read yet, if this request belongs to it. A
  // look-up of the page may have been the only one to meet the loss, and nobody reads its error. The user's next
  // statement would then be saved by itself, and their COMMIT would succeed with nothing to commit.
  #takeUntoldLoss(request: SentRequest): Error | undefined {
    const lost = this.#lostTransaction
    if (lost?.epoch !== this.session.sessionEpoch || !isOfUsersTransaction(request))
      return undefined
    const { untold } = lost
    delete lost.untold
    return request.kind === 'rollbackTxn' ? undefined : untold
  }

  // Notes a loss that the user reads about in an answer. They had no other transaction open, so what they run
  // next must not fail for the same reason.
  async #noteToldLoss(on: RetainedSession | undefined, epoch: number): Promise<void> {
    const isLost = await this.session.isLost()
    // A look-up of the page may have met the same loss, and started the recovery.
    if (isLost || this.#lostTransaction?.on === on) this.#lostTransaction = { on, epoch }
    if (isLost) void this.#recover(on)
  }

  /** `wasIdle`: the session had ended before anybody missed it. */
  #recover(lost: RetainedSession | undefined, { wasIdle = false } = {}): Promise<boolean> {
    // Another request may have noticed the same loss earlier, and its recovery may be over by now.
    if (lost && lost !== this.session.retainedSession && !this.#running) {
      return Promise.resolve(this.session.retainedSession !== undefined)
    }
    this.#running ??= this.#reconnect(lost, { wasIdle }).finally(() => {
      this.#running = undefined
    })
    return this.#running
  }

  async #reconnect(
    lost: RetainedSession | undefined,
    { wasIdle }: { readonly wasIdle: boolean },
  ): Promise<boolean> {
    if (!lost) {
      logger.error('[ketrel] connection lost with no retained session — cannot recover')
      this.session.forget('connection lost and no session to restore')
      return false
    }
    const epoch = this.session.sessionEpoch
    try {
      await this.session.reopen(lost)
      return true
    } catch (error) {
      const superseded =
        this.session.sessionEpoch !== epoch || this.session.retainedSession !== lost
      if (superseded) {
        logger.info('[ketrel] recovery abandoned — the user changed connection')
        return false
      }
      logger.error('[ketrel] reconnect failed:', error)
      if (this.#firstFailure?.on !== lost) this.#firstFailure = { on: lost, at: Date.now() }
      const mayComeBack = wasIdle && Date.now() - this.#firstFailure.at < NETWORK_IS_BACK_WITHIN_MS
      if (!mayComeBack || isLoginRefused(readConnectError(error).diagnosis)) {
        this.session.forget(errorText(error))
      }
      return false
    }
  }
}

export function isOfUsersTransaction(request: SentRequest): boolean {
  if (request.kind === 'query') return !request.internal
  if (request.kind === 'explain' || request.kind === 'exportQuery') return false
  return requestFacts[request.kind].starts === 'primary'
}

/** Whether an answer says that a change was not made, which may be due to a lost connection. */
function tellsFailure(answer: unknown): boolean {
  const reply = answer as WorkerReply
  switch (reply.kind) {
    case 'safeRunDone':
      return reply.outcome.reason === 'disconnect'
    case 'safeRunUndone':
      return reply.result.outcome?.reason === 'disconnect'
    // Of a session that is lost, they tell no state.
    case 'ddlResult':
      return reply.txnState === undefined && reply.result.error !== undefined
    case 'importResult':
      return reply.txnState === undefined && !reply.result.ok
    default:
      return false
  }
}
