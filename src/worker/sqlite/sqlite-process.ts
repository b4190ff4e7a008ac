// The process of one SQLite connection. SQLite works on the thread that asks it, for as long as it takes,
// and our library for it cannot interrupt that: only a process can be stopped in the middle of a statement.
// The file then is as it was before, by the same journal that protects it from a power cut.
//
// Started with the path of the file, "read-only" or "read-write", and as JSON the statements that make it
// like the process before it.

import { Worker } from 'node:worker_threads'
import type { ExportBatch } from '../driver'
import type { FromSqliteProcess, SentError, ToSqliteProcess } from './process-messages'
import { SqliteConnection } from './sqlite-connection'

const [path = '', access, restoreWith = '[]'] = process.argv.slice(2)
let connection: SqliteConnection | undefined
let onMore: (() => void) | undefined
const survivesKill = new Int32Array(new SharedArrayBuffer(4)) // 1: yes

type Told<Message> = Message extends unknown ? Omit<Message, 'state'> : never

/** Resolves when the message has left this process, which may block right afterwards. */
function tell(message: Told<FromSqliteProcess>): Promise<void> {
  const state = connection?.state
  survivesKill[0] = state?.survivesKill === false ? 0 : 1
  return new Promise((resolve) => process.send?.({ ...message, state }, () => resolve()))
}

// The next batch is read while the last one is used.
let wanted = Promise.resolve()
async function deliver(batch: ExportBatch): Promise<void> {
  await wanted
  // A call that was stopped may get no more requests for rows.
  if (connection?.stopReason === undefined) wanted = new Promise((resolve) => (onMore = resolve))
  void tell({ kind: 'batch', batch })
}

process.on('message', (message: ToSqliteProcess) => {
  if (message.kind === 'more') onMore?.()
  else if (message.kind === 'stop') {
    if (connection) connection.stopReason = message.reason
    onMore?.()
  } else void answer(message.name, message.args)
})

process.on('disconnect', () => {
  try {
    connection?.close() // refused in the middle of a read, which has nothing to lose
  } finally {
    process.exit(0)
  }
})

async function answer(name: string, args: readonly unknown[]): Promise<void> {
  try {
    connection ??= await open()
    connection.stopReason = undefined
    wanted = Promise.resolve()
    const call = connection[name as 'run'] as (...args: unknown[]) => unknown
    void tell({ kind: 'done', value: await call.call(connection, ...args, deliver) })
  } catch (thrown) {
    const { message, code, name, editIndex } = thrown as SentError
    void tell({ kind: 'failed', error: { message, code, name, editIndex } })
  }
}

async function open(): Promise<SqliteConnection> {
  const opened = new SqliteConnection(path, access === 'read-only', () => tell({ kind: 'state' }))
  await opened.restore(JSON.parse(restoreWith) as string[])
  return opened
}

/** A statement must not go on, and hold its locks, when the worker is gone; this thread would not notice. */
function dieWithParent(): void {
  const watch = `const { workerData } = require('node:worker_threads')
    setInterval(() => {
      try { process.kill(${process.ppid}, 0) }
      catch { if (workerData[0] === 1) process.kill(process.pid, 'SIGKILL') }
    }, 1000)`
  new Worker(watch, { eval: true, workerData: survivesKill }).unref()
}

dieWithParent()
try {
  connection = await open()
} catch {
  // The first call tries again, and tells why it failed.
}
void tell({ kind: 'state' })
