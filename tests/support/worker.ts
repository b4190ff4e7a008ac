// Starts the real database worker alone and talks to it as the application does, for the tests of its
// engines: `const worker = await startWorker()`, then `worker.ask('query', { sql: 'SELECT 1' })`.
import { fork, type ChildProcess } from 'node:child_process'
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll } from 'vitest'
import { bundle, entries } from '../../scripts/build.mjs'
import { workerFailure } from '../../src/main/session/worker-failure'
import type { ConnectionConfig } from '../../src/shared/connections/connection-config'
import { lossOf, type Loss } from '../../src/shared/errors/loss'
import type {
  WorkerRequestInput,
  WorkerRequestKind,
} from '../../src/shared/protocol/worker-request'
import {
  WorkerResponse,
  type WorkerError,
  type WorkerEvent,
  type WorkerReplyTo,
} from '../../src/shared/protocol/worker-response'
import { openRows } from '../../src/shared/results/open-rows'
import type { QueryResult } from '../../src/shared/results/query-result'
import { servers, type PostgresServer } from './servers'

type FieldsOf<Kind extends WorkerRequestKind> = Omit<
  Extract<WorkerRequestInput, { kind: Kind }>,
  'kind' | 'id'
>

/** What `ask` rejects with when the worker answers with an error. */
export class WorkerRequestError extends Error {
  constructor(readonly reply: WorkerError) {
    super(reply.message)
  }

  get code(): string | undefined {
    return this.reply.info?.code
  }

  get editIndex(): number | undefined {
    return this.reply.info?.editIndex
  }

  /** What the page would learn about the loss, beside the message. */
  get loss(): Loss | undefined {
    return lossOf(workerFailure(this.reply))
  }
}

export class TestWorker {
  /** All events so far. */
  readonly events: WorkerEvent[] = []
  #lastId = 0
  readonly #waiting = new Map<string, (reply: WorkerResponse) => void>()

  constructor(readonly process: ChildProcess) {
    process.on('message', (message) => {
      const response = WorkerResponse.parse(message)
      const answer = this.#waiting.get(response.id)
      if (answer) answer(response)
      else this.events.push(response as WorkerEvent)
    })
  }

  ask<Kind extends WorkerRequestKind>(
    kind: Kind,
    fields: FieldsOf<Kind>,
  ): Promise<WorkerReplyTo<Kind>> {
    const answer = this.post({ kind, id: `test-${++this.#lastId}`, ...fields }).then((reply) => {
      if (reply.kind === 'error') throw new WorkerRequestError(reply)
      return reply as WorkerReplyTo<Kind>
    })
    answer.catch(() => {}) // a test may look at the failure later
    return answer
  }

  /** Sends any message, also one that is no request. */
  post(message: { id: string } & Record<string, unknown>): Promise<WorkerResponse> {
    return new Promise((resolve) => {
      this.#waiting.set(message.id, resolve)
      this.process.send(message)
    })
  }

  query(sql: string, fields?: Omit<FieldsOf<'query'>, 'sql'>): Promise<QueryResult> {
    const answer = this.ask('query', { sql, ...fields }).then(({ result }) => openRows(result))
    answer.catch(() => {})
    return answer
  }

  async stop(): Promise<void> {
    const ended = new Promise((resolve) => this.process.once('exit', resolve))
    this.process.kill()
    await ended
  }
}

/** Bundled anew for each test file, so that a test never runs yesterday's worker. */
export async function startWorker(): Promise<TestWorker> {
  const child = fork(await workerScript(), { serialization: 'advanced', silent: true })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on('data', (text: Buffer) => (output += text.toString()))
  }
  await new Promise<void>((resolve, reject) => {
    child.once('message', () => resolve()) // "ready"
    child.once('exit', () => reject(new Error(`The worker did not start:\n${output}`)))
  })
  return new TestWorker(child)
}

export async function workerScript(): Promise<string> {
  return join(await (bundledWorker ??= bundleWorker()), 'worker.js')
}

/** The settings of a connection to one of the test servers. */
export function postgresConfig(
  server: PostgresServer,
  database: string,
  settings: Partial<ConnectionConfig> = {},
): ConnectionConfig {
  return {
    id: 'test',
    name: 'Test',
    engine: 'postgres',
    ssl: false,
    readOnly: false,
    ...servers[server],
    database,
    ...settings,
  }
}

/** The settings of a connection to a file of the disk. */
export function fileConfig(
  engine: 'sqlite' | 'duckdb',
  database: string,
  settings: Partial<ConnectionConfig> = {},
): ConnectionConfig {
  return {
    id: 'test',
    name: 'Test',
    engine,
    host: 'local',
    port: 1,
    database,
    user: '',
    password: '',
    ssl: false,
    readOnly: false,
    ...settings,
  }
}

const cache = fileURLToPath(new URL('../../node_modules/.cache', import.meta.url))
const bundleFolder = join(cache, 'test-worker', String(process.pid))
const BESIDE_WORKER = ['scan-thread.js', 'file-process.js'] // the first starts the second
let bundledWorker: Promise<string> | undefined

afterAll(() => rmSync(bundleFolder, { recursive: true, force: true }))

async function bundleWorker(): Promise<string> {
  const scripts = entries.filter(
    ({ input, output }) =>
      (input.startsWith('src/worker/') || BESIDE_WORKER.includes(output)) && existsSync(input),
  )
  await Promise.all(scripts.map((entry) => bundle(entry, bundleFolder)))
  return bundleFolder
}
