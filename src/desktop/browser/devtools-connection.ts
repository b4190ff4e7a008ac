// The talk with the browser over its DevTools pipe: commands with one answer each, and events.
// Messages are JSON texts that end with a zero byte.
import type { Readable, Writable } from 'node:stream'
import { shellLog } from '../shell-log'

type Params = Record<string, unknown>

export interface DevToolsEvent {
  readonly method: string
  readonly params: Params
  readonly sessionId?: string
}

interface Waiting {
  readonly method: string
  readonly resolve: (result: Params) => void
  readonly reject: (error: Error) => void
}

/** The browser or the page went away before it answered; callers mostly may ignore it. */
export class BrowserGoneError extends Error {
  readonly code = 'browser-gone'
}

/** What the browser answers to a command that was on its way when its page, or the whole window, went. */
const GONE =
  /session|target closed|target crashed|not attached|navigated or closed|no target with|no web contents|window not found|cannot find context/i

export class DevToolsConnection {
  #nextId = 1
  #closed = false
  readonly #waiting = new Map<number, Waiting>()
  readonly #listeners = new Set<(event: DevToolsEvent) => void>()
  #parts: Buffer[] = []

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    input.on('data', (chunk: Buffer) => this.#receive(chunk))
    input.on('close', () => this.close())
    // A broken pipe is reported by the end of the browser; without listeners it would end us too.
    input.on('error', () => this.close())
    output.on('error', () => this.close())
  }

  send<Result = Params>(method: string, params: Params = {}, sessionId?: string): Promise<Result> {
    if (this.#closed)
      return Promise.reject(new BrowserGoneError(`${method}: the browser has ended`))
    const id = this.#nextId++
    const answer = new Promise<Params>((resolve, reject) => {
      this.#waiting.set(id, { method, resolve, reject })
    })
    this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    return answer as Promise<Result>
  }

  onEvent(listener: (event: DevToolsEvent) => void): void {
    this.#listeners.add(listener)
  }

  close(): void {
    if (this.#closed) return
    this.#closed = true
    for (const { method, reject } of this.#waiting.values()) {
      reject(new BrowserGoneError(`${method}: the browser has ended`))
    }
    this.#waiting.clear()
  }

  #receive(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      this.#parts.push(chunk.subarray(start, end))
      const text = Buffer.concat(this.#parts).toString('utf8')
      this.#parts = []
      start = end + 1
      this.#dispatch(JSON.parse(text) as Message)
    }
    if (start < chunk.length) this.#parts.push(chunk.subarray(start))
  }

  #dispatch(message: Message): void {
    if (message.id === undefined) {
      if (message.method === undefined) return
      const event = {
        method: message.method,
        params: message.params ?? {},
        sessionId: message.sessionId,
      }
      for (const listener of this.#listeners) listener(event)
      return
    }
    const waiting = this.#waiting.get(message.id)
    this.#waiting.delete(message.id)
    if (!waiting) return
    if (!message.error) return waiting.resolve(message.result ?? {})
    const text = `${waiting.method}: ${message.error.message}`
    waiting.reject(GONE.test(message.error.message) ? new BrowserGoneError(text) : new Error(text))
  }
}

interface Message {
  id?: number
  method?: string
  params?: Params
  sessionId?: string
  result?: Params
  error?: { message: string }
}

/** Ignores the failure of a command whose page may be gone by now, and logs any other. */
export function ignoreGone(error: unknown): void {
  if (!(error instanceof BrowserGoneError)) shellLog.error('[ketrel] window:', error)
}
