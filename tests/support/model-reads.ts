// Opens a database of each engine with the tables of a test, and asks it as a model does.

import Database from 'better-sqlite3'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'
import { createAiToolExecutor } from '../../src/main/ai/tools/tool-executor'
import type { ConnectionConfig } from '../../src/shared/connections/connection-config'
import { clickhouseConfig, createClickhouseDatabase, runOnClickhouse } from './clickhouse'
import { startHandlers } from './handlers'
import { createMariaDbDatabase, mysqlConfig, runOnMariaDb } from './mariadb'
import { createPostgresDatabase, runOnPostgres } from './servers'
import { fileConfig, postgresConfig } from './worker'

/** Some name the database in which they run. */
type Statements = string[] | ((database: string) => string[])

/** `marked` are the columns that the user has marked as sensitive, on every connection. */
export async function startModelReads({ marked = [] }: { marked?: string[] } = {}) {
  // The session, its settings and the tool executor are made once and shared by all that is
  // returned below. Open a database first and ask afterwards, since `ask` names no connection.
  const { session, store } = await startHandlers()
  const runTool = createAiToolExecutor({ session, settings: store.settings })
  // Mask rules are kept by connection id. `connect` puts this same id over the one in each config,
  // such as 'test' from `mysqlConfig`, so the marked columns hold for every engine. With differing
  // ids the rules would miss.
  const id = 'reads'
  store.settings.setSetting('maskRules', { [id]: { sensitive: marked, plain: [] } })
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-reads-'))
  afterAll(() => rmSync(folder, { recursive: true }))

  async function connect(config: ConnectionConfig): Promise<void> {
    await session.serializeSessionChange(() => session.establishSession({ ...config, id }))
  }

  return {
    folder,
    connect,

    /** Some engines send their long numbers as texts; here all are numbers. */
    async ask(sql: string): Promise<string> {
      // Takes the quotes off texts of one to four digits unless a colon follows, so keys stay
      // texts: `{"1":"42"}` becomes `{"1":42}`, while "12345" keeps its quotes. A short text
      // column of digits loses them too.
      return (await runTool('query_database', { sql })).replace(/"(\d{1,4})"(?!:)/g, '$1')
    },

    async openPostgres(statements: Statements): Promise<void> {
      const database = await createPostgresDatabase('postgres18')
      // The database is created first because `statements` may be a function that needs its name.
      // Here they go as one text joined by semicolons, whereas `runOnMariaDb` sends them one by
      // one.
      await runOnPostgres('postgres18', database, listed(statements, database).join(';'))
      await connect(postgresConfig('postgres18', database))
    },

    async openMariaDb(statements: Statements): Promise<void> {
      const database = await createMariaDbDatabase()
      await runOnMariaDb(database, ...listed(statements, database))
      await connect(mysqlConfig(database))
    },

    async openClickhouse(statements: Statements): Promise<void> {
      const database = await createClickhouseDatabase()
      await runOnClickhouse(database, ...listed(statements, database))
      await connect(clickhouseConfig(database))
    },

    async openSqlite(statements: string[]): Promise<void> {
      const file = join(folder, `${crypto.randomUUID()}.db`)
      const sqlite = new Database(file)
      sqlite.exec(statements.join(';'))
      // The file is written through a handle of its own, which is closed before the session opens
      // the same path.
      sqlite.close()
      await connect(fileConfig('sqlite', file))
    },

    async openDuckDb(statements: string[], files: string[] = []): Promise<void> {
      await connect({ ...fileConfig('duckdb', ':memory:'), duckdb: { files } } as ConnectionConfig)
      // A database in memory lives only as long as its connection, so the order is reversed here:
      // connect first, then fill it through the session's own worker.
      await session.callWorker({ kind: 'query', sql: statements.join(';') }, 'queryResult')
    },
  }
}

function listed(statements: Statements, database: string): string[] {
  return typeof statements === 'function' ? statements(database) : statements
}
