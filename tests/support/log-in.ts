// Logs in once with an engine's own client and hangs up: for tests of what a failed login says, without
// a driver around it.
import { createClient } from '@clickhouse/client'
import { DuckDBInstance } from '@duckdb/node-api'
import { Client as OpenSearch } from '@opensearch-project/opensearch'
import Database from 'better-sqlite3'
import { Redis } from 'ioredis'
import mysql from 'mysql2/promise'
import pg from 'pg'
import type { ConnectionConfig } from '../../src/shared/connections/connection-config'
import { buildTlsClientOptions } from '../../src/shared/connections/tls-policy'

/**
 * Bounds connecting to MySQL and Redis, and each request to OpenSearch.
 */
const PATIENCE_MS = 5_000

/**
 * Resolves if the server accepts the login and otherwise rejects with what the client reports.
 */
export async function logIn(config: ConnectionConfig): Promise<void> {
  const { engine, host, port, user, password, database } = config
  const tls = buildTlsClientOptions(config)
  const url = `${tls ? 'https' : 'http'}://${host}:${port}`
  switch (engine) {
    case 'postgres': {
      // As a function, an empty password still counts as given. As an empty string, `pg` would
      // take the one from `PGPASSWORD` instead.
      const client = new pg.Client({ host, port, user, password: () => password, database })
      // An `error` event without a listener would be thrown outside this promise and end the
      // process.
      client.on('error', () => {})
      try {
        await client.connect()
      } finally {
        await client.end()
      }
      return
    }
    case 'mysql': {
      const login = { host, port, user, password, connectTimeout: PATIENCE_MS }
      const ssl = tls && { ssl: tls as mysql.SslOptions }
      const client = await mysql.createConnection({
        ...login,
        ...ssl,
        ...(database && { database }),
      })
      // After a failed query `end` is skipped, and `destroy` closes the socket without waiting for
      // the server.
      return client
        .query('SELECT 1')
        .then(() => client.end())
        .finally(() => client.destroy())
    }
    case 'redis': {
      const client = new Redis({
        host,
        port,
        password,
        lazyConnect: true,
        connectTimeout: PATIENCE_MS,
        ...(user && { username: user }),
        ...(tls && { tls }),
        // Returning null stops ioredis from connecting again, so a failed login ends after one
        // attempt.
        retryStrategy: () => null,
      })
      let first: unknown
      // ioredis may reject with no more than that the connection is closed, while the cause came
      // earlier as an event. The first one is kept and preferred below.
      client.on('error', (error) => (first ??= error))
      try {
        await client.connect()
        await client.info()
        // The database is text, so '0' is selected too and only an empty one is skipped.
        if (database) await client.select(database)
      } catch (error) {
        throw first ?? error
      } finally {
        client.disconnect()
      }
      return
    }
    case 'clickhouse': {
      const client = createClient({ url, username: user, password, log: { level: 127 } })
      try {
        // Creating the client sends nothing, so it takes a query to log in.
        await client.query({ query: 'SELECT 1' })
      } finally {
        await client.close()
      }
      return
    }
    case 'opensearch': {
      const auth = { username: user, password }
      // Without retries the first failure is the one reported.
      const client = new OpenSearch({ node: url, auth, maxRetries: 0, requestTimeout: PATIENCE_MS })
      try {
        await client.info()
      } finally {
        await client.close()
      }
      return
    }
    case 'sqlite': {
      // A missing file is an error here instead of being created, and a locked one fails at once.
      const client = new Database(database, { fileMustExist: true, timeout: 0 })
      try {
        // SQLite opens a file without reading it, so one that is no database is noticed only by
        // this query.
        client.prepare('SELECT * FROM sqlite_master').all()
      } finally {
        client.close()
      }
      return
    }
    case 'duckdb': {
      // Opened for reading only, a missing file is an error and isn't created.
      const instance = await DuckDBInstance.create(database, { access_mode: 'READ_ONLY' })
      return instance.closeSync()
    }
  }
}
