// What the screens read from PostgreSQL's catalogues, asked once of the oldest and of the newest version: each
// has columns, functions and settings that the other lacks.

import pg from 'pg'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { scriptBridge } from '../../../../tests/support/scripted-bridge'
import {
  createPostgresDatabase,
  runOnPostgres,
  servers,
  type PostgresServer,
} from '../../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../../tests/support/worker'
import { openRows } from '../../../shared/results/open-rows'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import { CASCADE_SQL, cascadeParams } from '../../editor/migrations/read-cascade'
import { readTableContext } from '../../editor/migrations/table-context'
import { ACTIVITY_SQL } from '../../health/activity/activity-sql'
import { PG_CHECKS } from '../../health/postgres/checks/pg-checks'
import { beginChecks, type ReadForCheck } from '../../health/postgres/pg-check'
import { rowRecords } from '../../health/result/cell-values'
import { readPrivileges, readRoles } from '../../health/roles/read-roles'
import { readStatements } from '../../health/statements/read-statements'
import { readRelationInfo } from '../../sidebar/details/relation-info'
import {
  buildRlsCountSql,
  buildRlsEnabledSql,
  buildRlsPoliciesSql,
} from '../../store/tables/postgres-table-sql'
import { readStructure } from '../read-structure'
import { loadRelationCreateScript } from './create-script'
import {
  loadRoutineArguments,
  loadRoutineDefinition,
  loadSequenceDdl,
  loadTypeDdl,
} from './definition-of'

let worker: TestWorker
// `void` drops the value of the assignment, so the hook resolves to nothing. Vitest would treat a
// returned function as a teardown.
beforeAll(async () => void (worker = await startWorker()))
afterAll(async () => {
  vi.unstubAllGlobals()
  await worker.stop()
})

/**
 * Holds the kinds of object that the loaders tell apart, in syntax that the oldest server under
 * test accepts as well. The counts expected further down depend on this list, so an object added
 * here changes them.
 */
const OBJECTS = `
  CREATE TABLE parent (id serial PRIMARY KEY, name text UNIQUE, n int GENERATED ALWAYS AS IDENTITY);
  CREATE TABLE child (id int REFERENCES parent, at date, CHECK (id > 0));
  CREATE TABLE parts (id int, at date) PARTITION BY RANGE (at);
  CREATE TABLE part_1 PARTITION OF parts FOR VALUES FROM ('2026-01-01') TO ('2026-02-01');
  CREATE VIEW names AS SELECT name FROM parent;
  CREATE MATERIALIZED VIEW kept AS SELECT name FROM parent;
  CREATE TYPE mood AS ENUM ('good');
  CREATE TYPE pair AS (a int, b text);
  CREATE TYPE span AS RANGE (subtype = int);
  CREATE DOMAIN positive AS int CHECK (VALUE > 0);
  CREATE FUNCTION one(a int) RETURNS int LANGUAGE sql AS 'SELECT 1'`

test.each<PostgresServer>(['postgres10', 'postgres18'])('%s', async (server) => {
  const database = await createPostgresDatabase(server)
  await runOnPostgres(server, database, OBJECTS)
  // The worker has to be connected to the new database before anything below, since the queries of
  // the screens run through it.
  await worker.ask('connect', { config: postgresConfig(server, database) })
  // Some of the screens do without what they cannot read, so the failures are noted here.
  const failures: string[] = []
  // The catch hangs on a side branch: it notes the error, while the caller gets the original
  // promise and sees the same rejection. A screen that swallows the error therefore still leaves a
  // trace in `failures`.
  const noted = async <Answer>(sql: string, answer: Promise<Answer>): Promise<Answer> => {
    answer.catch((error: unknown) => failures.push(`${String(error)} in ${sql}`))
    return answer
  }
  const run = (sql: string, params?: unknown[], options = {}) =>
    noted(sql, worker.query(sql, { params, ...options }))
  // Takes the result out of the worker's answer and opens it into rows, which `read` then turns
  // into records for the health checks.
  const sideband = async (sql: string, params?: unknown[]) =>
    openRows((await noted(sql, worker.ask('sidebandQuery', { sql, params }))).result)
  // Has to stand before the first loader is called, because they reach the database through these
  // two channels. Both wrap their queries in `noted`.
  scriptBridge({ 'query.run': run, 'query.sideband': sideband })
  const read: ReadForCheck = async (sql, params = []) =>
    rowRecords(await sideband(sql, [...params]))

  const { info } = await worker.ask('introspect', {})
  const { tables, routines, sequences, types } = SchemaInfo.parse(info)
  // Six relations are the four tables, the partition among them, plus the view and the
  // materialized view. The two sequences belong to the serial and the identity column of `parent`,
  // and the four types are mood, pair, span and positive.
  expect([tables, sequences, types].map((list) => list.length)).toEqual([6, 2, 4])
  // Runs for views and the partition too, so each query has to cope with relations that lack
  // columns or properties an ordinary table has.
  for (const { schema, name, kind } of tables) {
    expect((await readStructure(schema, name)).state).toBe('loaded')
    expect(await loadRelationCreateScript(schema, name, kind)).toContain(name)
    await readRelationInfo(schema, name)
    for (const build of [buildRlsCountSql, buildRlsEnabledSql, buildRlsPoliciesSql]) {
      const { sql, params } = build(schema, name)
      await run(sql, params)
    }
  }
  for (const routine of routines) {
    await loadRoutineDefinition(routine)
    await loadRoutineArguments(routine)
  }
  for (const sequence of sequences) await loadSequenceDdl(sequence)
  for (const type of types) await loadTypeDdl(type)
  for (const check of PG_CHECKS) await beginChecks(read)(check)
  await readStatements(read)
  await read(ACTIVITY_SQL)
  await readRoles()
  // Empty strings are passed along with the role, and the result is ignored: what counts is that
  // the server accepts the query.
  await readPrivileges('postgres', '', '')
  expect((await readTableContext(['public.parent', 'public.parts'])).size).toBe(2)
  await read(CASCADE_SQL, cascadeParams([]))
  // Has to come before the locked read below, which is meant to fail and would be noted in the
  // same list.
  expect(failures).toEqual([])

  const estimate = async () => (await readRelationInfo('public', 'parent')).estimate
  await runOnPostgres(server, database, "INSERT INTO parent (name) VALUES ('Ada')")
  expect(await estimate()).toBe('') // not 0: the server has not counted yet
  // ANALYZE makes the server store its row count, so the estimate goes from empty to the one row
  // inserted above.
  await runOnPostgres(server, database, 'ANALYZE parent')
  expect(await estimate()).toBe('1')

  // A second connection is needed because a session never conflicts with its own locks.
  const other = new pg.Client({ ...servers[server], database })
  await other.connect()
  // LOCK TABLE without a mode takes ACCESS EXCLUSIVE, which blocks even reads. The transaction is
  // left open on purpose, so the lock stays until the connection ends.
  await other.query('BEGIN; LOCK TABLE part_1')
  // Only the partition is locked, yet reading its parent has to fail with a message instead of
  // waiting. The next line shows that a table outside the lock can still be read afterwards.
  await expect(readRelationInfo('public', 'parts')).rejects.toThrow('is locked')
  expect(await estimate()).toBe('1')
  // Closing the connection rolls back the open transaction and so releases the lock.
  await other.end()
})
