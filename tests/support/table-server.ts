// A real database behind the page's table tabs, with the real worker between them. `openTable` gives a
// session store that has one of its tables open.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterAll, vi } from 'vitest'
import type { ConnectionConfig } from '../../src/shared/connections/connection-config'
import type { CommitEditBatchRequest } from '../../src/shared/edits/edit-batch'
import type { QueryResult } from '../../src/shared/results/query-result'
import type { SchemaInfo } from '../../src/shared/schema/schema-info'
import { startCommitRelay } from './commit-relay'
import { createMariaDbDatabase, mysqlConfig, runOnMariaDb } from './mariadb'
import { createPostgresDatabase, runOnPostgres } from './servers'
import { openSessionStore } from './session-store'
import { postgresConfig, startWorker, type TestWorker } from './worker'

export type TableEngine = 'postgres' | 'mysql' | 'sqlite'

export interface TableServer {
  readonly schema: string
  readonly connectionGen: number
  run(sql: string, params?: unknown[]): Promise<QueryResult>
  commit(request: CommitEditBatchRequest): Promise<unknown>
  /** Another client's statement, and the first column of its rows. */
  elsewhere(sql: string): Promise<unknown[]>
  introspect(): Promise<SchemaInfo>
  /** The server gets the next COMMIT, and its answer is lost. Not for a file. */
  loseNextCommit?(): void
  /** Connects again and returns the new connection's generation. */
  reconnect(): Promise<number>
  close(): Promise<void>
}

/** `create` makes the table `t` and fills it. */
export async function openTable(engine: TableEngine, create: readonly string[]) {
  const server = await serverOf[engine]()
  for (const sql of create) await server.elsewhere(sql)
  const info = { serverVersion: '18.0', engine, connectionGen: server.connectionGen }
  const config = { id: 'a', name: 'a', engine, readOnly: false }
  const answers = {
    'vault.connectById': () => ({ info, config }),
    'conn.introspect': () => server.introspect(),
    'query.run': (sql: string, params?: unknown[]) => server.run(sql, params),
    'query.sideband': (sql: string, params?: unknown[]) => server.run(sql, params),
    'query.commitEditBatch': (request: CommitEditBatchRequest) => server.commit(request),
  }
  const { session, bridge } = await openSessionStore(answers)
  const store = session.getState
  await store().connectSaved('a')
  await store().openTable(server.schema, 't')
  if (!store().editMode) store().toggleEditMode()
  const tab = () => store().tabs.find(({ id }) => id === store().activeTabId)!
  const loaded = async () => {
    await vi.waitFor(() => {
      if (!tab().queryResult || tab().queryRunState === 'running') throw new Error('still loading')
    })
    return tab().queryResult!
  }
  await loaded()
  const column = (name: string) => tab().queryResult!.columns.findIndex((at) => at.name === name)
  const edits = () => store().pendingEditsByTab.get(tab().id) ?? []
  const edit = (rowIndex: number, name: string, value: string | null) =>
    store().updateCell(rowIndex, column(name), value)
  /** Resolves to what the user reads when nothing was saved. */
  const commit = async () => {
    await store()
      .commitPendingEdits()
      .catch(() => {})
    await loaded()
    return store().pendingEditsErrors.get(tab().id)?.message
  }
  return { server, store, bridge, tab, loaded, column, edits, edit, commit }
}

const serverOf: Record<TableEngine, () => Promise<TableServer>> = {
  async postgres() {
    const database = await createPostgresDatabase('postgres18')
    return {
      ...(await connectByRelay(postgresConfig('postgres18', database))),
      schema: 'public',
      elsewhere: async (sql) =>
        (await runOnPostgres('postgres18', database, sql)).map(
          (row) => cells(Object.values(row))[0],
        ),
    }
  },

  async mysql() {
    const database = await createMariaDbDatabase()
    return {
      ...(await connectByRelay(mysqlConfig(database))),
      schema: database,
      async elsewhere(sql) {
        const rows = await runOnMariaDb(database, sql)
        return Array.isArray(rows) ? rows.map((row) => cells(row)[0]) : []
      },
    }
  },

  async sqlite() {
    const folder = mkdtempSync(join(tmpdir(), 'ketrel-table-'))
    const database = new Database(join(folder, 'shop.db')).defaultSafeIntegers()
    const address = { host: 'local', port: 1, user: '', password: '', database: database.name }
    const server = await connectWorker({
      id: 'test',
      name: 'Test',
      engine: 'sqlite',
      ssl: false,
      readOnly: false,
      ...address,
    })
    return {
      ...server,
      schema: 'main',
      async elsewhere(sql) {
        const statement = database.prepare(sql)
        if (statement.reader)
          return statement
            .raw()
            .all()
            .map((row) => cells(row as unknown[])[0])
        statement.run()
        return []
      },
      async close() {
        await server.close()
        database.close()
        rmSync(folder, { recursive: true })
      },
    }
  },
}

let worker: Promise<TestWorker> | undefined // one for all tables of a test file
afterAll(async () => (await worker)?.stop())

async function connectByRelay(config: ConnectionConfig) {
  const { address, loseNextCommit, stop } = await startCommitRelay(config)
  const server = await connectWorker({ ...config, ...address })
  return { ...server, loseNextCommit, close: () => server.close().finally(stop) }
}

async function connectWorker(config: ConnectionConfig) {
  const own = await (worker ??= startWorker())
  const reconnect = async () => (await own.ask('connect', { config })).connectionGen!
  return {
    connectionGen: await reconnect(),
    reconnect,
    run: (sql: string, params?: unknown[]) =>
      own.query(sql, { params, internal: sql !== 'COMMIT' }), // which only the user sends
    commit: (request: CommitEditBatchRequest) => own.ask('commitEditBatch', request),
    introspect: async () => (await own.ask('introspect', {})).info as SchemaInfo,
    close: async () => void (await own.ask('disconnect', {})),
  }
}

/** Converts cells to the form in which the drivers return them. */
function cells(row: readonly unknown[]): unknown[] {
  return row.map((cell) => {
    if (Buffer.isBuffer(cell)) return `\\x${cell.toString('hex')}`
    if (typeof cell !== 'bigint') return cell
    return Number.isSafeInteger(Number(cell)) ? Number(cell) : String(cell)
  })
}
