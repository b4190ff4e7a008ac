// A SQLite connection in a process of its own, so that a statement of ten minutes blocks nobody and can be
// stopped. Its callers take turns.

import { fork, type ChildProcess } from 'node:child_process'
import { on, once } from 'node:events'
import { existsSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { ConnectionLostError } from '../../shared/errors/connection-lost'
import { isNodeUpdated, NODE_UPDATED } from '../../shared/errors/node-updated'
import { CancelFailedError, type ExportBatch } from '../driver'
import { fileIdentity } from '../file-identity'
import { settledWithin } from '../settled-within'
import { CANCELLED_BY_USER, STOPPED_BY_TIMEOUT, stoppedError } from '../statement-refusals'
import type { ConnectionState } from './connection-state'
import { frozenFileUri } from './frozen-file'
import type {
  ArgsOf,
  CallName,
  FromSqliteProcess,
  SentError,
  ToSqliteProcess,
  ValueOf,
} from './process-messages'

const KILL_AFTER_MS = 300 // a read that gives rows has ended by itself long before
const GIVE_UP_AFTER_MS = 3_000
const CLOSE_WITHIN_MS = 5_000

/** Who made a call. A cancel stops only the calls of one of them. */
export type Caller = 'user' | 'side'

export interface CallOptions {
  readonly caller?: Caller | undefined // without one, no cancel reaches the call
  readonly timeoutMs?: number | undefined // 0 for none
  readonly signal?: AbortSignal | undefined // stops this call, and none that has its turn before
}

interface RunningCall {
  readonly child: ChildProcess
  readonly closed: Promise<void> // once the process has ended
  readonly caller: Caller | undefined
  /** The process has answered, or is gone. */
  readonly ended: Promise<void>
  readonly end: () => void
  killedBecause?: string // the next process then takes over
}

interface WaitingCall {
  readonly caller: Caller | undefined
  isCancelled: boolean
}

export const NOT_CONNECTED = 'not connected to a SQLite database'
const ENDED = 'the SQLite process ended'
const REPLACED = 'the database file was replaced by another one'
// A process whose channel we closed ourselves never reports 'close', and answers no more.
const LET_GO = 'letGo'
const fresh: ConnectionState = {
  txnState: 'none',
  hasChanges: false,
  hasTemporary: false,
  survivesKill: true,
  isSaving: false,
  restoreWith: [],
}

export class SqliteSession {
  /** As the process last told it. */
  state = fresh
  #process: ChildProcess | undefined
  #identity: string | undefined // of the file that the process has open
  #ready: Promise<void> = Promise.resolve()
  #closed: Promise<void> = Promise.resolve()
  #running: RunningCall | undefined
  readonly #waiting = new Set<WaitingCall>()
  #lastTurn: Promise<unknown> = Promise.resolve()
  #callers = 0 // those that wait included
  #isClosed = false

  constructor(
    private readonly path: string,
    private readonly readOnly: boolean,
    private readonly onSaving?: () => void,
  ) {
    this.#start()
  }

  /** Whether a call would have to wait. */
  get isBusy(): boolean {
    return this.#callers > 0
  }

  /** The process ended by itself. */
  get isLost(): boolean {
    return !this.#process && !this.#isClosed
  }

  async call<Name extends CallName>(
    name: Name,
    args: ArgsOf<Name>,
    options?: CallOptions,
  ): Promise<ValueOf<Name>> {
    const answer = this.stream(name, args, options)
    for (;;) {
      const next = await answer.next()
      if (next.done) return next.value
    }
  }

  /**
   * Runs a call: yields its rows in batches, and returns its value. When the reader stops earlier, the call
   * ends.
   */
  async *stream<Name extends CallName>(
    name: Name,
    args: ArgsOf<Name>,
    { caller, timeoutMs = 0, signal }: CallOptions = {},
  ): AsyncGenerator<ExportBatch, ValueOf<Name>> {
    const waiting: WaitingCall = { caller, isCancelled: false }
    this.#waiting.add(waiting)
    const leave = await this.#takeTurn()
    let timer: NodeJS.Timeout | undefined
    let cancel = () => {}
    try {
      signal?.throwIfAborted()
      await this.#ready // else a short timeout would pass before the call begins
      if (this.#isClosed) throw new Error(NOT_CONNECTED)
      await this.#followFile()
      if (waiting.isCancelled) throw stoppedError(CANCELLED_BY_USER)
      if (!this.#process) throw Object.assign(new ConnectionLostError(ENDED), { unsent: true })
      const call = newCall(this.#process, this.#closed, caller)
      this.#running = call
      this.#waiting.delete(waiting)
      cancel = () => void this.#stop(call, CANCELLED_BY_USER).catch(() => {})
      signal?.addEventListener('abort', cancel)
      signal?.throwIfAborted()
      if (timeoutMs > 0) {
        const stop = () => void this.#stop(call, STOPPED_BY_TIMEOUT).catch(() => {})
        timer = setTimeout(stop, timeoutMs)
      }
      return yield* this.#exchange(call, name, args)
    } finally {
      clearTimeout(timer)
      signal?.removeEventListener('abort', cancel)
      this.#waiting.delete(waiting)
      this.#running = undefined
      leave()
    }
  }

  /** False when nothing runs or waits for this caller. */
  async cancel(caller: Caller, reason = CANCELLED_BY_USER): Promise<boolean> {
    const call = this.#running
    if (call?.caller !== caller) {
      // After another cancel the next process starts first, and the user sees a statement that runs.
      const waiting = [...this.#waiting].filter((one) => one.caller === caller)
      if (reason !== CANCELLED_BY_USER || waiting.length === 0) return false
      for (const one of waiting) one.isCancelled = true
      return true
    }
    await this.#stop(call, reason)
    return true
  }

  /** Stops what still runs, so that it cannot be saved later. */
  async close(): Promise<void> {
    const { survivesKill, isSaving } = this.state
    const child = this.#process
    const call = this.#running
    this.#process = undefined
    this.#isClosed = true
    if (!child) return
    if (!call) return this.#letGo(child)
    if (!survivesKill || isSaving) {
      tell(child, { kind: 'stop', reason: 'the connection was closed' })
      // The statement cannot be killed safely, so its caller learns how it ends.
      if (await settledWithin(CLOSE_WITHIN_MS, call.ended)) return leaveAlone(child)
      call.end()
      return void leaveAlone(child)
    }
    call.killedBecause = 'the connection was closed'
    child.kill('SIGKILL')
    await call.closed
    // Opening the file once more undoes the half of a change that may be in it, before anybody copies it.
    if (!this.readOnly) await leaveAlone(this.#fork())
  }

  /**
   * A file that was deleted and made anew is another one, and what is written to the old one is lost. The new one
   * is opened in its place.
   */
  async #followFile(): Promise<void> {
    const child = this.#process
    if (!child) return
    const found = fileIdentity(this.path)
    if (found === this.#identity) return
    if (found === undefined) throw new Error(`database file not found: ${this.path}`)
    this.#process = undefined
    await this.#letGo(child)
    const { hasChanges, hasTemporary } = this.state
    if (hasChanges || hasTemporary) {
      const gone = hasChanges ? 'changes of the open transaction' : 'temporary tables'
      const lost = new ConnectionLostError(`${REPLACED}, and the ${gone} are gone`)
      lost.unsent = !hasChanges
      throw lost
    }
    this.#start()
    await this.#ready
  }

  async #letGo(child: ChildProcess): Promise<void> {
    const isReplaced = fileIdentity(this.path) !== this.#identity
    // Closing the old file would delete the log of the new one, which has the same name.
    if (!isReplaced || !existsSync(`${this.path}-wal`)) return leaveAlone(child)
    const exited = once(child, 'exit')
    child.kill('SIGKILL')
    await exited
  }

  async *#exchange<Name extends CallName>(
    call: RunningCall,
    name: Name,
    args: ArgsOf<Name>,
  ): AsyncGenerator<ExportBatch, ValueOf<Name>> {
    const { child } = call
    const messages = on(child, 'message', { close: ['close', LET_GO] }) as AsyncIterable<
      [FromSqliteProcess]
    >
    let isOver = false
    tell(child, { kind: 'call', name, args })
    try {
      for await (const [message] of messages) {
        if (message.kind === 'batch') {
          yield message.batch
          tell(child, { kind: 'more' })
        }
        isOver = message.kind === 'done' || message.kind === 'failed'
        // The answer had left the process before it was killed.
        if (isOver && call.killedBecause !== undefined) await call.closed
        if (message.kind === 'done') return message.value as ValueOf<Name>
        if (message.kind === 'failed') throw sqliteError(message.error)
      }
      isOver = true
      if (call.killedBecause !== undefined) throw stoppedError(call.killedBecause)
      throw new ConnectionLostError(ENDED)
    } finally {
      if (!isOver) {
        await this.#stop(call, CANCELLED_BY_USER).catch(() => {})
        await call.ended
      }
    }
  }

  async #stop(call: RunningCall, reason: string): Promise<void> {
    const { child } = call
    tell(child, { kind: 'stop', reason })
    const mayKill = () => {
      const { hasChanges, hasTemporary, survivesKill } = this.state
      return !hasChanges && !hasTemporary && survivesKill
    }
    if (await settledWithin(mayKill() ? KILL_AFTER_MS : GIVE_UP_AFTER_MS, call.ended)) return
    if (this.state.isSaving) return // too late for this statement, and no other follows it
    if (!mayKill()) {
      const lost = this.state.hasTemporary
        ? 'temporary tables'
        : 'uncommitted changes of the transaction'
      throw new CancelFailedError(`the ${lost} would be lost`)
    }
    call.killedBecause = reason
    child.kill('SIGKILL')
    await call.closed
  }

  #start(): void {
    this.#identity = fileIdentity(this.path)
    const child = this.#fork(this.state.restoreWith)
    this.#process = child
    child.on('message', (message: FromSqliteProcess) => {
      if (this.#process === child && message.state) this.state = message.state
      if (message.state?.isSaving) this.onSaving?.()
      if (message.kind === 'done' || message.kind === 'failed') this.#running?.end()
    })
    this.#ready = new Promise((resolve) => {
      child.once('message', () => resolve())
      child.once('close', () => resolve())
    })
    this.#closed = new Promise((resolve) => {
      child.once('close', () => {
        const call = this.#running
        if (this.#process === child) {
          this.#process = undefined
          if (call?.killedBecause !== undefined) this.#start()
        }
        call?.end()
        resolve()
      })
    })
  }

  #fork(restoreWith: readonly string[] = []): ChildProcess {
    const script = fileURLToPath(new URL('sqlite-process.js', import.meta.url))
    const access = this.readOnly ? 'read-only' : 'read-write'
    const frozen = frozenFileUri(this.path)
    const args = [frozen ?? this.path, access, JSON.stringify(restoreWith)]
    const env = frozen === undefined ? process.env : { ...process.env, SQLITE_USE_URI: '1' }
    const child = fork(script, args, {
      execPath: process.argv0, // as our parent named it: by a path that outlasts an update of Node.js
      serialization: 'advanced',
      execArgv: [],
      env,
    })
    child.on('error', () => {}) // 'close' follows, and is handled
    return child
  }

  async #takeTurn(): Promise<() => void> {
    this.#callers++
    const before = this.#lastTurn
    let finish = () => {}
    this.#lastTurn = new Promise<void>((resolve) => (finish = resolve))
    await before
    return () => {
      this.#callers--
      finish()
    }
  }
}

function newCall(
  child: ChildProcess,
  closed: Promise<void>,
  caller: Caller | undefined,
): RunningCall {
  let end = () => {}
  const ended = new Promise<void>((resolve) => (end = resolve))
  return { child, closed, caller, ended, end }
}

function tell(child: ChildProcess, message: ToSqliteProcess): void {
  child.send(message, () => {}) // a process that is gone is noticed by its silence
}

/** Lets a process finish what it does, close the file and end. */
async function leaveAlone(child: ChildProcess): Promise<void> {
  const exited = once(child, 'exit')
  if (child.connected) child.disconnect()
  child.emit(LET_GO)
  await settledWithin(CLOSE_WITHIN_MS, exited)
}

function sqliteError({ message, code, name, editIndex }: SentError): Error {
  if (isNodeUpdated({ code })) return new Error(NODE_UPDATED)
  const error = Object.assign(new Error(message), code !== undefined && { code }, name && { name })
  return Object.assign(error, editIndex !== undefined && { editIndex })
}
