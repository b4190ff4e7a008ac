// The real servers that tests talk to: `servers.postgres15`, `servers.mariadb` and so on.
// Make a database of your own (`createPostgresDatabase`), since all test files share the servers.
import pg from 'pg'
import { inject } from 'vitest'
import type { TestServers } from '../../scripts/test-servers.mjs'

declare module 'vitest' {
  interface ProvidedContext {
    servers: TestServers
  }
}

export const servers: TestServers = inject('servers')

export type PostgresServer = 'postgres10' | 'postgres15' | 'postgres18'

/** Creates an empty database and returns its name. The servers are thrown away, so nobody has to drop it. */
export async function createPostgresDatabase(server: PostgresServer): Promise<string> {
  const name = `test_${crypto.randomUUID().replaceAll('-', '')}`
  await runOnPostgres(server, 'postgres', `CREATE DATABASE ${name}`)
  return name
}

/**
 * How many sessions of a database are in `pg_sleep`. A cancel has to wait for that: the server ignores one
 * that comes before it has begun the statement.
 */
export async function countSleepers(server: PostgresServer, database: string): Promise<number> {
  const sql = `SELECT FROM pg_stat_activity WHERE wait_event = 'PgSleep' AND datname = $1`
  return (await runOnPostgres(server, 'postgres', sql, [database])).length
}

/**
 * Keeps statements in place until a test has seen them run: those that select `wait` stand still until
 * `release`. A sleep would end by itself before a busy machine has come so far.
 */
export async function holdStatements(server: PostgresServer, database: string) {
  const client = new pg.Client({ ...servers[server], database })
  await client.connect()
  await client.query('SELECT pg_advisory_lock(1)')
  return {
    wait: 'pg_advisory_xact_lock_shared(1)',
    /** How many stand still. */
    async count(): Promise<number> {
      const sql = `SELECT FROM pg_stat_activity WHERE wait_event = 'advisory' AND datname = $1`
      return (await runOnPostgres(server, 'postgres', sql, [database])).length
    },
    release: () => client.end(),
  }
}

/** Runs SQL as the superuser over a connection of its own, for preparing and for checking. */
export async function runOnPostgres(
  server: PostgresServer,
  database: string,
  sql: string,
  params?: unknown[],
): Promise<Record<string, unknown>[]> {
  const client = new pg.Client({ ...servers[server], database })
  await client.connect()
  try {
    const result = await client.query(sql, params)
    return result.rows as Record<string, unknown>[]
  } finally {
    await client.end()
  }
}
