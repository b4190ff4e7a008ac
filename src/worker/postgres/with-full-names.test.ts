/*
 * Reads a function's argument type with `fullNames`, first outside a transaction and then within
 * one, and checks each time that the answer has the schema and that the session is as it was.
 */
import { expect, test } from 'vitest'
import { createPostgresDatabase, runOnPostgres } from '../../../tests/support/servers'
import { postgresConfig, startWorker } from '../../../tests/support/worker'

test.each([true, false])('names are written with their schema; read-only: %s', async (readOnly) => {
  const database = await createPostgresDatabase('postgres15')
  await runOnPostgres(
    ...(['postgres15', database] as const),
    `CREATE SCHEMA tenant;
     CREATE TYPE public.state AS ENUM ('a');
     CREATE TYPE tenant.state AS ENUM ('a');
     CREATE FUNCTION public.gg(tenant.state) RETURNS int LANGUAGE sql AS 'SELECT 1'`,
  )
  const worker = await startWorker()
  await worker.ask('connect', { config: postgresConfig('postgres15', database, { readOnly }) })
  await worker.query('SET search_path = tenant, public')
  // The search path begins with `tenant`, so without the option the server would write just
  // `state`.
  const sql = "SELECT pg_get_function_identity_arguments('public.gg'::regproc)"
  const read = async () => {
    const full = await worker.query(sql, { internal: true, fullNames: true })
    const path = await worker.query('SHOW search_path')
    return [full.rows[0]![0], full.txnState, path.rows[0]![0]]
  }
  expect(await read()).toEqual(['tenant.state', 'none', 'tenant, public'])
  await worker.query('BEGIN')
  // The user's transaction must still be open after the read, not ended or failed.
  expect(await read()).toEqual(['tenant.state', 'active', 'tenant, public'])
})
