/*
 * Checks that the worker's own questions to the server keep clear of lookalike objects which a
 * user has put ahead of the server's in the search path. The columns are read once before these
 * twins exist, as the measure for later reads. Then the worker goes through its kinds of requests,
 * first read-only and then writable, and the database is asked which twins were used: none may be.
 * At the end a plain user query has to use one, which shows that the check can notice them at all.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTwins, usedTwins } from '../../../tests/support/function-twins'
import { createPostgresDatabase, runOnPostgres } from '../../../tests/support/servers'
import { postgresConfig, startWorker } from '../../../tests/support/worker'

/**
 * The view, the primary key and the foreign key are there so that each function which writes out a
 * definition has something to describe. The enum adds a type that is not built in, whose name has
 * to be looked up.
 */
const SETUP = `
  CREATE TYPE public.mood AS ENUM ('sad', 'glad');
  CREATE TABLE public.people (id int PRIMARY KEY, name text, mood public.mood DEFAULT 'sad');
  CREATE TABLE public.pets (owner int REFERENCES public.people, name varchar);
  CREATE VIEW public.names AS SELECT name FROM public.people;
  INSERT INTO public.people SELECT n FROM generate_series(1, 5000) AS n`

test.each(['postgres15', 'postgres18'] as const)(
  'our own questions use no function, operator or table of a user on %s',
  async (server) => {
    const database = await createPostgresDatabase(server)
    await runOnPostgres(server, database, SETUP)
    const worker = await startWorker()
    const readColumns = () =>
      worker.ask('introspect', { opts: { objects: false, columnSchemas: ['public'] } })
    await worker.ask('connect', { config: postgresConfig(server, database) })
    const before = await readColumns()
    await createTwins(server, database)

    let connectionGen = 0
    // The writable connection comes last on purpose: its `connectionGen` is the one that the
    // import and the safe run below are given, and both change data.
    for (const readOnly of [true, false]) {
      const config = postgresConfig(server, database, { readOnly })
      connectionGen = (await worker.ask('connect', { config })).connectionGen!
      await worker.ask('introspect', {})
      await worker.ask('introspect', { opts: { tables: ['people'] } })
      expect(await readColumns()).toMatchObject({ info: before.info })

      const { columns } = await worker.query('TABLE public.people')
      expect(columns[2]).toMatchObject({ dataTypeName: 'mood' })
      await worker.query(`SET DateStyle = 'German'`)
      await worker.query('BEGIN')
      await worker.query('SELECT name AS alias FROM public.pets')
      await worker.query('COMMIT')
      await worker.ask('setStatementTimeout', { timeoutMs: 5_000 })
      await worker.ask('sidebandQuery', { sql: 'TABLE public.pets', timeoutMs: 5_000 })
      await worker.ask('aiQuery', { sql: 'TABLE public.pets', maxRows: 5, reader: 'model' })
      // Some definitions are written out by functions that ask the catalogue themselves.
      const definition = `SELECT pg_get_viewdef('public.names'::regclass),
        pg_get_indexdef('public.people_pkey'::regclass), (SELECT pg_get_ruledef(oid) FROM pg_rewrite
          WHERE ev_class = 'public.names'::regclass), (SELECT pg_get_constraintdef(oid) FROM pg_constraint
          WHERE conrelid = 'public.pets'::regclass)`
      // In an open transaction, a path changed for an internal question would stay changed for the
      // user's next statement. So the path is read again before the rollback, and must be the
      // session's own, with `twins` still in front.
      await worker.query('BEGIN')
      const { rows } = await worker.query(definition, { internal: true, isRead: true })
      // The table stands there without `public.`, so the definition was computed under the
      // session's path, in which that schema can be left out.
      expect(rows[0]?.[0]).toContain('FROM people')
      const path = await worker.query('SHOW search_path')
      expect(path.rows).toEqual([['twins, pg_catalog, public']])
      await worker.query('ROLLBACK')
      await worker.ask('aiQuery', { sql: 'TABLE public.names', maxRows: 5, reader: 'model' })
    }
    await worker.ask('pgNotify', { channel: 'news', payload: '' })
    const folder = mkdtempSync(join(tmpdir(), 'ketrel-names-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const filePath = join(folder, 'pets.csv')
    writeFileSync(filePath, 'name\nRex\nBello\n')
    const job = {
      jobId: 'pets',
      connectionGen,
      filePath,
      schema: 'public',
      table: 'pets',
      format: 'csv' as const,
      csv: { delimiter: ',', quote: '"', header: true, nullString: '' },
      columns: [{ target: 'name', source: 0 }],
    }
    await worker.ask('importRun', { job })
    // Starts after the import, which has just given `pets` rows to delete.
    const run = { sql: 'DELETE FROM public.pets', connectionGen, explain: true }
    await worker.ask('safeRunStart', run)
    expect(await usedTwins(server, database)).toEqual([])

    await worker.ask('connect', { config: postgresConfig(server, database) })
    // Here the user's own SQL calls `lower` by its bare name, and the session's path decides, so
    // the twin runs. Without this, the empty list above could also mean that uses are never
    // recorded.
    await worker.query('SELECT lower(name) FROM public.people LIMIT 1')
    expect(await usedTwins(server, database)).toEqual(['pg_catalog.lower(text)'])
  },
  60_000,
)
