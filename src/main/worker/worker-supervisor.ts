// The only owner of the database worker: starts it, matches answers to requests, gives up requests that
// take too long, and replaces a worker that died or hangs.

import type { HelperProcess } from '../../desktop/desktop-shell'
import type { ErrorCode } from '../../shared/errors/error-code'
import { describeProblems } from '../../shared/protocol/read-worker-request'
import {
  cancelRequestFor,
  holdsExclusiveLane,
  ipcDeadlineMs,
  nextBackoffMs,
} from '../../shared/protocol/request-policy'
import type { WorkerRequestInput, WorkerRequestKind } from '../../shared/protocol/worker-request'
import {
  WorkerResponse,
  type WorkerError,
  type WorkerEvent,
  type WorkerReply,
} from '../../shared/protocol/worker-response'
import type { SendRowsAhead } from '../../shared/results/packed-rows'
import { logger } from '../log/logger'
import { workerOutput } from './line-ring'
import { removeUnfinishedFiles } from './remove-unfinished-files'

export type WorkerAnswer = WorkerReply | WorkerError

export interface SupervisorOptions {
  readonly watchdogIntervalMs: number // 0 turns the watchdog off
  readonly watchdogPingTimeoutMs: number
  readonly watchdogMaxMisses: number
  readonly stuckAfterCancelMs: number
}

const defaultOptions: SupervisorOptions = {
  watchdogIntervalMs: 20_000,
  watchdogPingTimeoutMs: 5_000,
  watchdogMaxMisses: 3,
  stuckAfterCancelMs: 30_000,
}

const HELD =
  'A file or drive of the last connection does not answer, and held up all others. It was given up: connect again.'
const STABLE_UPTIME_MS = 5_000
const READY_TIMEOUT_MS = 15_000
const MAX_PENDING = 128

type StartWorker = (entry: string) => HelperProcess

// One started worker process. Messages and events of a process that was replaced since are ignored.
interface Run {
  readonly process: HelperProcess
  ready: boolean
  /** Set while the process starts. It settles the promise that `start` or a restart waits for. */
  settleStart?: (failure?: Error) => void
  readyTimer?: NodeJS.Timeout
  stableTimer?: NodeJS.Timeout
  watchdog?: NodeJS.Timeout
  pingIsOut: boolean
  endedBecause?: string // in words for the user
  missedPings: number
}

interface Pending {
  readonly onRowsAhead: SendRowsAhead | undefined
  readonly complete: (answer: WorkerAnswer) => void
  readonly deadline: NodeJS.Timeout | undefined
  readonly writtenFile?: string | undefined
}

export class WorkerSupervisor {
  readonly #startWorker: StartWorker
  readonly #options: SupervisorOptions
  readonly #pending = new Map<string, Pending>()
  /** Requests that we gave up, but that the worker may still be running. */
  readonly #abandoned = new Map<string, { kind: WorkerRequestKind; cancelledAt: number }>()
  #entry: string | undefined
  #run: Run | undefined
  #shuttingDown = false
  #restartTimer: NodeJS.Timeout | undefined
  #restart: Promise<void> | undefined // settled once the last dead worker has been replaced, or that has failed
  #restartDelayMs = 0
  #pingCount = 0
  #broadcast: ((event: WorkerEvent) => void) | undefined
  #crashed: (() => void) | undefined

  constructor(startWorker: StartWorker, options: Partial<SupervisorOptions> = {}) {
    this.#startWorker = startWorker
    this.#options = { ...defaultOptions, ...options }
  }

  /** Sets what receives the events that the worker sends by itself. */
  setBroadcastHandler(handler: (event: WorkerEvent) => void): void {
    this.#broadcast = handler
  }

  /** Sets what is called when a worker died that had been ready. */
  setCrashHandler(handler: () => void): void {
    this.#crashed = handler
  }

  /** Resolves when the worker is ready. */
  async start(entry: string): Promise<void> {
    this.#entry = entry
    this.#shuttingDown = false
    await this.#spawn()
  }

  /** Stops the worker for good, until `start` is called again. */
  stop(): void {
    this.#shuttingDown = true
    this.#dropRun()
    this.#answerAllPending('worker stopped')
  }

  /**
   * Sends a request to the worker. Never rejects: a failure here is answered as an
   * error, like the worker's own errors.
   */
  async request(request: WorkerRequestInput, onRowsAhead?: SendRowsAhead): Promise<WorkerAnswer> {
    if (request.kind === 'connect' && !this.#run?.ready) await this.#restart
    const run = this.#run
    if (!run?.ready) {
      return failure(request.id, 'worker not available (crashed or not started)')
    }
    if (this.#pending.size >= MAX_PENDING) {
      return failure(request.id, `worker request queue full (max ${MAX_PENDING})`)
    }
    return new Promise((complete) => {
      const deadlineMs = ipcDeadlineMs(request.kind, { timeoutMs: ownTimeoutMs(request) })
      const giveUp = () => {
        this.#pending.delete(request.id)
        this.#cancelAbandoned(run, request)
        const what = `The database did not answer within ${Math.round(deadlineMs! / 1_000)} s.`
        const info = { code: 'REQUEST_TIMED_OUT' satisfies ErrorCode }
        complete({ ...unanswered(request.id, what), info })
      }
      const deadline = deadlineMs === null ? undefined : setTimeout(giveUp, deadlineMs)
      this.#pending.set(request.id, {
        complete,
        deadline,
        onRowsAhead,
        writtenFile: writtenFile(request),
      })
      run.process.send(request)
      if (request.kind === 'connect' || request.kind === 'disconnect') void this.#demandAnswer(run)
    })
  }

  async #spawn(): Promise<void> {
    if (!this.#entry) throw new Error('workerEntry not set')
    this.#dropRun()
    this.#answerAllPending('worker stopped')
    logger.info('[ketrel] spawning worker at', this.#entry)
    const process = this.#startWorker(this.#entry)
    const run: Run = { process, ready: false, pingIsOut: false, missedPings: 0 }
    this.#run = run
    process.onOutput(echoOutput)
    process.onMessage((message) => this.#receive(run, message))
    process.onExit((code) => this.#exited(run, code ?? null))
    await this.#untilReady(run)
  }

  #untilReady(run: Run): Promise<void> {
    return new Promise((resolve, reject) => {
      run.readyTimer = setTimeout(() => {
        this.#dropRun()
        reject(new Error('worker ready timeout'))
      }, READY_TIMEOUT_MS)
      run.settleStart = (failure) => {
        clearTimeout(run.readyTimer)
        delete run.settleStart
        if (failure) return reject(failure)
        this.#nowReady(run)
        resolve()
      }
    })
  }

  #nowReady(run: Run): void {
    run.ready = true
    run.stableTimer = setTimeout(() => {
      this.#restartDelayMs = 0
      logger.info('[ketrel] worker stable — backoff reset')
    }, STABLE_UPTIME_MS)
    const { watchdogIntervalMs } = this.#options
    if (watchdogIntervalMs <= 0) return
    run.watchdog = setInterval(() => void this.#watch(run), watchdogIntervalMs)
  }

  #receive(run: Run, raw: unknown): void {
    if (this.#run !== run) return
    const parsed = WorkerResponse.safeParse(raw)
    if (!parsed.success) {
      const problems = describeProblems(parsed.error)
      logger.error('[ketrel] worker sent invalid message', problems)
      // The request gets an error at once: no other answer will come, and some requests have no deadline.
      const id = (raw as { id?: unknown } | null | undefined)?.id
      if (typeof id === 'string') this.#complete(id, unanswered(id, problems))
      return
    }
    const message = parsed.data
    switch (message.kind) {
      case 'ready':
        return run.settleStart?.()
      case 'rowsAhead':
        return this.#pending.get(message.id)?.onRowsAhead?.(message.part, message.bytes)
      case 'redisPubsub':
      case 'pgNotice':
      case 'pgNotification':
      case 'sessionEnded':
      case 'searchPath':
      case 'openingProgress':
      case 'importProgress':
      case 'exportProgress':
        return this.#broadcast?.(message)
      default:
        this.#complete(message.id, message)
    }
  }

  #complete(id: string, answer: WorkerAnswer): void {
    this.#abandoned.delete(id)
    const pending = this.#pending.get(id)
    if (!pending) return // a late answer, or that of a cancel sent by ourselves
    this.#pending.delete(id)
    clearTimeout(pending.deadline)
    pending.complete(answer)
  }

  #exited(run: Run, code: number | null): void {
    logger.warn('[ketrel] worker exited code=', code, 'shuttingDown=', this.#shuttingDown)
    if (this.#run !== run) return
    const wasReady = run.ready
    this.#forgetRun(run)
    run.settleStart?.(new Error(`worker exited before ready (code ${code})`))
    this.#answerAllPending(run.endedBecause ?? `worker exited unexpectedly (code ${code})`)
    if (wasReady) {
      try {
        this.#crashed?.()
      } catch (error) {
        logger.error('[ketrel] crash handler failed', error)
      }
    }
    this.#scheduleRestart()
  }

  #scheduleRestart(): void {
    if (this.#shuttingDown || this.#restartTimer) return
    this.#restartDelayMs = nextBackoffMs(this.#restartDelayMs)
    logger.info('[ketrel] restarting worker in', this.#restartDelayMs, 'ms')
    this.#restart = new Promise((settle) => {
      this.#restartTimer = setTimeout(() => {
        this.#restartTimer = undefined
        const restarted = this.#spawn().catch((error: unknown) => {
          logger.error('[ketrel] worker respawn failed', error)
          this.#scheduleRestart()
        })
        void restarted.then(settle)
      }, this.#restartDelayMs)
    })
  }

  #cancelAbandoned(run: Run, request: WorkerRequestInput): void {
    this.#abandoned.set(request.id, { kind: request.kind, cancelledAt: Date.now() })
    const cancel = cancelRequestFor(request, `timeout-cancel-${request.id}`)
    if (cancel && this.#run === run) run.process.send(cancel)
  }

  async #watch(run: Run): Promise<void> {
    const stuckSince = Date.now() - this.#options.stuckAfterCancelMs
    for (const [id, { kind, cancelledAt }] of this.#abandoned) {
      if (!holdsExclusiveLane(kind) || cancelledAt > stuckSince) continue
      return this.#recycle(run, `request ${kind} ignored its cancel (${id})`)
    }
    if (run.pingIsOut) return
    run.pingIsOut = true
    const answered = await this.#ping(run)
    run.pingIsOut = false
    if (this.#run !== run) return
    run.missedPings = answered ? 0 : run.missedPings + 1
    if (run.missedPings >= this.#options.watchdogMaxMisses) {
      this.#recycle(run, `${run.missedPings} watchdog pings unanswered`)
    }
  }

  /**
   * Replaces a worker that answers nothing at all, as when a drive went silent on which its database lies. Who
   * connects elsewhere or disconnects leaves nothing behind there, and need not wait for the watchdog.
   */
  async #demandAnswer(run: Run): Promise<void> {
    if (this.#options.watchdogIntervalMs <= 0 || (await this.#ping(run))) return
    if (this.#run !== run) return
    run.endedBecause = HELD
    this.#recycle(run, 'it holds up a change of the connection')
  }

  #ping(run: Run): Promise<boolean> {
    const id = `watchdog-${++this.#pingCount}`
    return new Promise((resolve) => {
      const deadline = setTimeout(() => {
        this.#pending.delete(id)
        resolve(false)
      }, this.#options.watchdogPingTimeoutMs)
      const complete = ({ kind }: WorkerAnswer) => resolve(kind === 'ping')
      this.#pending.set(id, { complete, deadline, onRowsAhead: undefined })
      run.process.send({ kind: 'ping', id, message: 'watchdog' })
    })
  }

  // Kills a worker that hangs. Its exit is then handled like a crash.
  #recycle(run: Run, reason: string): void {
    logger.error('[ketrel] recycling worker:', reason)
    clearInterval(run.watchdog)
    run.process.kill()
  }

  #dropRun(): void {
    clearTimeout(this.#restartTimer)
    this.#restartTimer = undefined
    const run = this.#run
    if (!run) return
    this.#forgetRun(run)
    run.process.kill()
  }

  #forgetRun(run: Run): void {
    this.#run = undefined
    run.ready = false
    clearTimeout(run.readyTimer)
    clearTimeout(run.stableTimer)
    clearInterval(run.watchdog)
  }

  #answerAllPending(message: string): void {
    const pending = [...this.#pending]
    this.#pending.clear()
    this.#abandoned.clear()
    for (const [id, { complete, deadline, writtenFile }] of pending) {
      clearTimeout(deadline)
      if (writtenFile) void removeUnfinishedFiles(writtenFile)
      complete(unanswered(id, message))
    }
  }
}

/** After which the worker itself gives the request up. */
function ownTimeoutMs(request: WorkerRequestInput): number | undefined {
  if (request.kind === 'connect' || request.kind === 'testConnect') {
    return (request.config.connectTimeoutSeconds ?? 0) * 1_000
  }
  return 'timeoutMs' in request ? request.timeoutMs : undefined
}

function writtenFile(request: WorkerRequestInput): string | undefined {
  const { kind } = request
  const writes = kind === 'exportRows' || kind === 'exportQuery' || kind === 'sqliteBackup'
  return writes ? request.filePath : undefined
}

function failure(id: string, message: string): WorkerError {
  return { kind: 'error', id, message }
}

function unanswered(id: string, message: string): WorkerError {
  return { ...failure(id, message), unanswered: true }
}

function echoOutput(stream: 'out' | 'err', text: string): void {
  const prefix = stream === 'out' ? '[worker] ' : '[worker:err] '
  const target = stream === 'out' ? process.stdout : process.stderr
  target.write(prefix + text)
  workerOutput.push(text, prefix)
}
