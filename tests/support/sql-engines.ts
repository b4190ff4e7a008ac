// The engines that a test can have at once, to run on each what Ketrel writes for all of them.

import { DuckDBInstance } from '@duckdb/node-api'
import Database from 'better-sqlite3'
import mysql from 'mysql2/promise'
import pg from 'pg'
import { dialectFor } from '../../src/shared/engines/sql-dialect'
import { translatePlaceholders } from '../../src/shared/engines/translate-placeholders'
import { sqlReading } from '../../src/shared/sql/sql-reading'
import { createClickhouseDatabase, runOnClickhouse } from './clickhouse'
import { createPostgresDatabase, servers } from './servers'

/** Runs SQL and returns the rows, with their cells in column order. */
export type RunSql = (sql: string, params?: unknown[]) => Promise<unknown[][]>

export type SqlEngineName = 'postgres' | 'postgres15' | 'mysql' | 'sqlite' | 'duckdb' | 'clickhouse'

/** Opens an empty database for each call. `schema` is the name under which its tables are found. */
export async function withSqlEngine(
  engine: SqlEngineName,
  use: (run: RunSql, schema: string) => Promise<void>,
): Promise<void> {
  switch (engine) {
    case 'postgres':
    case 'postgres15': {
      const server = engine === 'postgres' ? 'postgres18' : engine
      const database = await createPostgresDatabase(server)
      const client = new pg.Client({ ...servers[server], database })
      await client.connect()
      try {
        const run: RunSql = async (text, values = []) =>
          (await client.query({ text, values, rowMode: 'array' })).rows
        return await use(run, 'public')
      } finally {
        await client.end()
      }
    }
    case 'mysql': {
      const connection = await mysql.createConnection({ ...servers.mariadb, rowsAsArray: true })
      const database = `test_${crypto.randomUUID().replaceAll('-', '')}`
      try {
        await connection.query(`CREATE DATABASE ${database}`)
        await connection.query(`USE ${database}`)
        const run: RunSql = async (sql, params) => {
          const translated = translatePlaceholders(sql, params, { backslashEscapes: true })
          const values = translated.params as string[]
          const [rows] = await connection.execute<mysql.RowDataPacket[][]>(translated.sql, values)
          return rows
        }
        return await use(run, database)
      } finally {
        await connection.end()
      }
    }
    case 'clickhouse': {
      const database = await createClickhouseDatabase()
      const options = {
        reading: sqlReading('clickhouse'),
        inline: dialectFor('clickhouse').literal,
      }
      const run: RunSql = (sql, params) =>
        runOnClickhouse(database, translatePlaceholders(sql, params, options).sql)
      return use(run, database)
    }
    case 'sqlite': {
      const database = new Database(':memory:')
      const run: RunSql = async (sql, params) => {
        const translated = translatePlaceholders(sql, params)
        const statement = database.prepare(translated.sql)
        if (statement.reader) return statement.raw().all(translated.params) as unknown[][]
        statement.run(translated.params)
        return []
      }
      await use(run, 'main')
      database.close()
      return
    }
    case 'duckdb': {
      const instance = await DuckDBInstance.create(':memory:')
      const connection = await instance.connect()
      const run: RunSql = async (sql, params) =>
        (await connection.runAndReadAll(sql, params as string[])).getRowsJson()
      await use(run, 'main')
      connection.closeSync()
      instance.closeSync()
    }
  }
}
