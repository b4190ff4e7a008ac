// Triggers and routines write errors of their own, which may name anybody. A model must not read them, but it does read
// what the server itself says about a wrong statement.

import Database from 'better-sqlite3'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { startHandlers } from '../../../../tests/support/handlers'
import { createMariaDbDatabase, mysqlConfig, runOnMariaDb } from '../../../../tests/support/mariadb'
import { createPostgresDatabase, runOnPostgres } from '../../../../tests/support/servers'
import { fileConfig, postgresConfig } from '../../../../tests/support/worker'
import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { errorInfoOf } from '../../../shared/errors/error-info'
import { serverText } from '../../../shared/errors/written-by-routine'

const { session } = await startHandlers()

async function expectHidden(config: ConnectionConfig, refused: readonly string[]): Promise<void> {
  await session.serializeSessionChange(() => session.establishSession(config))
  for (const sql of refused) {
    const error = await failureOf(sql)
    expect(String(error), sql).toContain('Ann still owes')
    expect(serverText(error), sql).toMatch(/^A trigger or a routine/)
    expect(serverText(errorInfoOf(error)), 'as the page gets it').toMatch(/^A trigger or a routine/)
  }
  expect(serverText(await failureOf('SELECT * FROM nowhere'))).toContain('nowhere')
  expect(serverText(await failureOf('INSERT INTO bills VALUES (1)'))).toMatch(/unique|duplicate/i)
}

function failureOf(sql: string): Promise<unknown> {
  return session.callWorker({ kind: 'query', sql }, 'queryResult').then(
    () => 'no failure',
    (error: unknown) => error,
  )
}

const TABLE = ['CREATE TABLE bills (id int PRIMARY KEY)', 'INSERT INTO bills VALUES (1)']

test('of PostgreSQL', async () => {
  const database = await createPostgresDatabase('postgres18')
  const raising = {
    owes: `RAISE EXCEPTION 'Ann still owes'`,
    owes_twice: `RAISE unique_violation USING MESSAGE = 'Ann still owes'`,
    owes_nothing: `ASSERT false, 'Ann still owes'`,
  }
  const functions = Object.entries(raising).map(
    ([name, body]) =>
      `CREATE FUNCTION ${name}() RETURNS int LANGUAGE plpgsql AS $$BEGIN ${body}; END$$`,
  )
  await runOnPostgres('postgres18', database, [...TABLE, ...functions].join(';'))
  await expectHidden(
    postgresConfig('postgres18', database),
    Object.keys(raising).map((name) => `SELECT ${name}()`),
  )
})

test('of MariaDB', async () => {
  const database = await createMariaDbDatabase()
  const trigger = `CREATE TRIGGER owes BEFORE DELETE ON bills FOR EACH ROW
    SIGNAL SQLSTATE '45000' SET MESSAGE_TEXT = 'Ann still owes'`
  await runOnMariaDb(database, ...TABLE, trigger)
  await expectHidden(mysqlConfig(database), ['DELETE FROM bills'])
})

test('of SQLite', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-raised-'))
  afterAll(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'shop.db')
  const sqlite = new Database(file)
  const trigger = `CREATE TRIGGER owes BEFORE DELETE ON bills BEGIN SELECT raise(ABORT, 'Ann still owes'); END`
  sqlite.exec([...TABLE, trigger].join(';'))
  sqlite.close()
  await expectHidden(fileConfig('sqlite', file), ['DELETE FROM bills'])
})
