// A real database behind the page's table tabs: it answers queries and saves edit batches as the worker
// does. `openTable` gives a session store that has one of its tables open.

import { connect, createServer } from 'node:net'
import Database from 'better-sqlite3'
import mysql from 'mysql2/promise'
import { vi } from 'vitest'
import type { CommitEditBatchRequest } from '../../src/shared/edits/edit-batch'
import { translatePlaceholders } from '../../src/shared/engines/translate-placeholders'
import type { TxnState } from '../../src/shared/history/txn-state'
import type { ColumnMeta } from '../../src/shared/results/query-result'
import type { SchemaColumn, SchemaInfo } from '../../src/shared/schema/schema-info'
import { runEditBatch } from '../../src/worker/edit-batch'
import { createPostgresDatabase, runOnPostgres, servers } from './servers'
import { openSessionStore } from './session-store'
import { postgresConfig, startWorker } from './worker'

export type TableEngine = 'postgres' | 'mysql' | 'sqlite'

interface Answer {
  readonly columns: readonly ColumnMeta[]
  readonly rows: readonly unknown[][]
  readonly changed: number
}

export interface TableServer {
  readonly schema: string
  run(sql: string, params?: unknown[]): Promise<Answer>
  commit(
    request: CommitEditBatchRequest,
  ): Promise<{ state: TxnState; applied: number; conflicts?: unknown[] }>
  /** Another client's statement, and the first column of its rows. */
  elsewhere(sql: string): Promise<unknown[]>
  introspect(): Promise<SchemaInfo>
  /** The server gets the next COMMIT, and its answer is lost. PostgreSQL only. */
  loseNextCommit?(): void
  reconnect?(): Promise<unknown>
  close(): Promise<void> | void
}

/** `create` makes the table `t` and fills it. */
export async function openTable(engine: TableEngine, create: readonly string[]) {
  const server = await serverOf[engine]()
  for (const sql of create) await server.elsewhere(sql)
  const info = { serverVersion: '18.0', engine, connectionGen: 1 }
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
  return { server, store, bridge, tab, loaded, column }
}

const serverOf: Record<TableEngine, () => Promise<TableServer>> = {
  async postgres() {
    const database = await createPostgresDatabase('postgres18')
    const worker = await startWorker()
    const { host, port } = servers.postgres18
    let losesCommit = false
    const proxy = createServer((near) => {
      const far = connect(port, host)
      for (const socket of [near, far]) socket.on('error', () => {})
      far.pipe(near)
      near.on('end', () => far.end())
      near.on('data', (chunk) => {
        if (losesCommit && chunk.includes('COMMIT')) {
          losesCommit = false
          far.unpipe(near)
          setTimeout(() => near.destroy(), 100)
        }
        far.write(chunk)
      })
    })
    await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
    const address = { host: '127.0.0.1', port: (proxy.address() as { port: number }).port }
    const config = postgresConfig('postgres18', database, address)
    const reconnect = () => worker.ask('connect', { config })
    await reconnect()
    return {
      schema: 'public',
      reconnect,
      loseNextCommit: () => void (losesCommit = true),
      async run(sql, params) {
        const result = await worker.query(sql, { params, internal: true })
        return { ...result, changed: result.rowCount }
      },
      async commit(request) {
        const answer = await worker.ask('commitEditBatch', request)
        return answer as never
      },
      elsewhere: async (sql) =>
        (await runOnPostgres('postgres18', database, sql)).map(
          (row) => cells(Object.values(row))[0],
        ),
      introspect: async () => (await worker.ask('introspect', {})).info as SchemaInfo,
      close: async () => {
        await worker.stop()
        proxy.close()
      },
    }
  },

  async mysql() {
    const schema = `test_${crypto.randomUUID().replaceAll('-', '')}`
    const settings = { ...servers.mariadb, rowsAsArray: true, dateStrings: true }
    const exact = { supportBigNumbers: true, bigNumberStrings: true, jsonStrings: true }
    const [primary, other] = await Promise.all(
      [1, 2].map(() => mysql.createConnection({ ...settings, ...exact })),
    )
    for (const connection of [other!, primary!]) {
      await connection.query(`CREATE DATABASE IF NOT EXISTS ${schema}`)
      await connection.query(`USE ${schema}`)
    }
    const run = async (sql: string, params?: unknown[]): Promise<Answer> => {
      const translated = translatePlaceholders(sql, params, { backslashEscapes: true })
      const [rows, fields] = await primary!.query(translated.sql, translated.params)
      if (!Array.isArray(rows)) return { columns: [], rows: [], changed: rows.affectedRows }
      const columns = fields.map(({ name, columnType, characterSet }) => ({
        ...{ name, dataTypeID: columnType ?? 0 },
        dataTypeName: columnType === 245 ? 'json' : characterSet === 63 ? 'blob' : 'varchar',
      }))
      return { columns, rows: (rows as unknown[][]).map(cells), changed: 0 }
    }
    return {
      ...{ schema, run, commit: commitWith(run) },
      elsewhere: async (sql) => {
        const [rows] = await other!.query(sql)
        return Array.isArray(rows) ? (rows as unknown[][]).map(cells).map(([first]) => first) : []
      },
      introspect: async () => {
        const { rows } = await run(
          `SELECT column_name, column_type, column_key = 'PRI', extra FROM information_schema.columns
           WHERE table_schema = '${schema}' ORDER BY ordinal_position`,
        )
        return schemaOf(schema, rows as [string, string, number, string][])
      },
      close: async () => void (await Promise.all([primary!.end(), other!.end()])),
    }
  },

  async sqlite() {
    const database = new Database(':memory:').defaultSafeIntegers()
    const run = async (sql: string, params?: unknown[]): Promise<Answer> => {
      const translated = translatePlaceholders(sql, params)
      const statement = database.prepare(translated.sql)
      if (!statement.reader) {
        return { columns: [], rows: [], changed: statement.run(translated.params).changes }
      }
      const columns = statement
        .columns()
        .map(({ name, type }) => ({ name, dataTypeID: 0, dataTypeName: type ?? '' }))
      const rows = statement.raw().all(translated.params) as unknown[][]
      return { columns, rows: rows.map(cells), changed: 0 }
    }
    return {
      ...{ schema: 'main', run, commit: commitWith(run) },
      elsewhere: async (sql) => (await run(sql)).rows.map(([first]) => first),
      introspect: async () => {
        const { rows } = await run(`SELECT name, type, pk > 0, '' FROM pragma_table_info('t')`)
        return schemaOf('main', rows as [string, string, number, string][])
      },
      close: () => void database.close(),
    }
  },
}

function commitWith(run: (sql: string, params?: unknown[]) => Promise<Answer>) {
  return async ({ updates }: CommitEditBatchRequest) => {
    const change = async (sql: string, params?: unknown[]) => (await run(sql, params)).changed
    const { applied, conflicts } = await runEditBatch(change, 'none', updates)
    return { state: 'none' as const, applied, ...(conflicts.length > 0 && { conflicts }) }
  }
}

/** As the drivers hand them over. */
function cells(row: readonly unknown[]): unknown[] {
  return row.map((cell) => {
    if (Buffer.isBuffer(cell)) return `\\x${cell.toString('hex')}`
    if (typeof cell !== 'bigint') return cell
    return Number.isSafeInteger(Number(cell)) ? Number(cell) : String(cell)
  })
}

function schemaOf(
  schema: string,
  rows: readonly [name: string, type: string, isKey: number, extra: string][],
): SchemaInfo {
  const columns = rows.map(([name, dataType, isKey, extra], index): SchemaColumn => {
    const isGenerated = /generated/i.test(extra)
    return {
      ...{ schema, table: 't', name, dataType, ordinal: index + 1, isNullable: true, isGenerated },
      isPrimaryKey: Number(isKey) === 1,
      hasDefault: /auto_increment/i.test(extra),
    }
  })
  const table = { schema, name: 't', kind: 'table' as const, rowCountEstimate: null }
  const nothing = { foreignKeys: [], routines: [], sequences: [], types: [], extensions: [] }
  return { schemas: [{ name: schema }], tables: [table], columns, ...nothing }
}
