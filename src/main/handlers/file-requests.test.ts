// Requests about files: only those that the user chose are read or written.

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startHandlers } from '../../../tests/support/handlers'
import {
  countSleepers,
  createPostgresDatabase,
  runOnPostgres,
} from '../../../tests/support/servers'
import { postgresConfig } from '../../../tests/support/worker'
import { errorText } from '../../shared/errors/error-text'
import { mayHaveCommitted } from '../../shared/errors/may-have-committed'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-files-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const { ask, choose, killWorker, questions, store } = await startHandlers()
let database: string
let connectionGen: number

const audited = async () =>
  (await store.audit.listAudit({ limit: 3, offset: 0 })).map(
    ({ statement, error, affectedRows }) => [statement, error ?? affectedRows],
  )

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  store.settings.setSetting('auditAllConnections', true)
  const config = postgresConfig('postgres18', database)
  connectionGen = (await ask('ketrel:conn:connect', config)).connectionGen!
})

test('a whole result is exported to the chosen file', async () => {
  const request = { format: 'csv' as const, defaultPath: 'numbers', columns: [] }
  const sql = 'SELECT i AS n FROM generate_series(1, 20000) i'
  const filePath = join(folder, 'numbers.csv')
  choose(filePath)
  await expect(ask('ketrel:export:save', { ...request, sql })).resolves.toMatchObject({
    ok: true,
    filePath,
    rowCount: 20_000,
  })
  expect(readFileSync(filePath, 'utf8').split('\n').slice(0, 3)).toEqual(['\ufeffn', '1', '2'])
  expect(questions.at(-1)).toMatchObject({ suggestedPath: 'numbers.csv' })

  const dismissed = { ok: false, canceled: true }
  await expect(ask('ketrel:export:save', { ...request, sql })).resolves.toEqual(dismissed)
  const asked = questions.length
  for (const sql of ['DELETE FROM pg_class', 'SELECT 1; SELECT 2', undefined]) {
    const refused = ask('ketrel:export:save', { ...request, sql })
    await expect(refused).rejects.toThrow('Full export needs a single read-only query.')
  }
  expect(questions).toHaveLength(asked)
})

test('no export takes the file of another that still runs, and one that the user cancels is no failure', async () => {
  const sql = 'SELECT pg_sleep(0.01) FROM generate_series(1, 100000)'
  choose(join(folder, 'cancelled.csv'))
  const request = { format: 'csv' as const, defaultPath: 'cancelled', columns: [], sql }
  const exported = ask('ketrel:export:save', { ...request, jobId: 'export' })
  await expect.poll(() => countSleepers('postgres18', database)).toBe(1)
  choose(join(folder, 'cancelled.csv'))
  await expect(ask('ketrel:export:save', request)).rejects.toThrow('still being written to this')
  await ask('ketrel:export:cancel', 'export')
  await expect(exported).resolves.toEqual({ ok: false, canceled: true })
})

test('a picked file is previewed and imported, a named one is not', async () => {
  const path = join(folder, 'people.csv')
  writeFileSync(path, '\ufeffid;name\n1;Ann\n2;\n')
  const preview = { path, format: 'csv' } as const
  await expect(ask('ketrel:import:preview', preview)).rejects.toThrow('Pick the file to import')
  choose(path)
  await expect(ask('ketrel:import:pickFile')).resolves.toMatchObject({ path, format: 'csv' })
  const { csv } = await ask('ketrel:import:preview', preview)
  const found = { delimiter: ';', quote: '"', header: true, linesAbove: 0, nullString: '' }
  expect(csv).toEqual({ ...found, exported: 'guarded' })

  await runOnPostgres('postgres18', database, 'CREATE TABLE people (id int, name text)')
  const columns = [
    { target: 'id', source: 0 },
    { target: 'name', source: 1 },
  ]
  const target = { schema: 'public', table: 'people', columns }
  const job = { jobId: 'j', connectionGen, filePath: path, format: 'csv', csv, ...target } as const
  await expect(ask('ketrel:import:run', job)).resolves.toMatchObject({ ok: true, rowsImported: 2 })
  writeFileSync(path, 'id;name\n3;Cy\nfour;Di\n')
  await expect(ask('ketrel:import:run', job)).resolves.toMatchObject({ ok: false, rowsImported: 0 })
  expect((await audited()).slice(0, 2)).toEqual([
    ['IMPORT CSV people.csv INTO public.people', 'invalid input syntax for type integer: "***"'],
    ['IMPORT CSV people.csv INTO public.people', 2],
  ])
})

test('a structure change that was rolled back is not audited as done', async () => {
  const create = 'CREATE TABLE parts (id int)'
  const wrong = 'ALTER TABLE parts ADD id text'
  const request = { connectionGen, transactional: [create, wrong] }
  await expect(ask('ketrel:structure:apply', request)).resolves.toMatchObject({ executed: 0 })
  expect((await audited()).slice(0, 2)).toEqual([
    [wrong, expect.stringContaining('already exists')],
    [create, expect.stringMatching(/^Part of a change that failed: .* Nothing was changed\.$/)],
  ])
})

test('a SQLite file is created or checked before it may be opened', async () => {
  const path = join(folder, 'new.db')
  const config = { ...postgresConfig('postgres18', path), id: 'file', engine: 'sqlite' } as const
  await expect(ask('ketrel:vault:save', config)).rejects.toThrow('with the file picker first')
  choose(path)
  await expect(ask('ketrel:conn:pickSqlite', 'create')).resolves.toBe(path)
  await expect(ask('ketrel:vault:save', config)).resolves.toMatchObject({ database: path })

  choose(join(folder, 'people.csv'))
  await expect(ask('ketrel:conn:pickSqlite', 'open')).rejects.toThrow('not a SQLite database')
  await expect(ask('ketrel:sqlite:backupCopy')).rejects.toThrow('No SQLite database is open.')
})

test('when the worker dies during the commit of an import, nobody is told that it failed', async () => {
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE slow (id int);
    CREATE TABLE may_commit ();
    CREATE FUNCTION hold() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
      WHILE NOT EXISTS (SELECT FROM may_commit) LOOP PERFORM pg_sleep(0.05); END LOOP; RETURN NULL;
    END $$;
    CREATE CONSTRAINT TRIGGER hold AFTER INSERT ON slow
      DEFERRABLE INITIALLY DEFERRED FOR EACH ROW EXECUTE FUNCTION hold()`,
  )
  const filePath = join(folder, 'slow.json')
  writeFileSync(filePath, '[{"id": 1}]')
  choose(filePath)
  await ask('ketrel:import:pickFile')
  const columns = [{ target: 'id', source: 'id' }]
  const target = { schema: 'public', table: 'slow', columns, preStatements: [] }
  const job = { jobId: 'slow', connectionGen, filePath, format: 'json', ...target } as const
  const importing = ask('ketrel:import:run', job).then(String, (error: unknown) => error)
  await expect.poll(() => countSleepers('postgres18', database)).toBe(1) // most of the time, it sleeps
  killWorker()
  const failure = await importing
  expect(mayHaveCommitted(failure)).toBe(true)
  expect(errorText(failure)).toContain('Check whether they are there before you import them again.')
  const recorded = ['IMPORT JSON slow.json INTO public.slow', errorText(failure)]
  expect((await audited())[0]).toEqual(recorded)
  await runOnPostgres('postgres18', database, 'INSERT INTO may_commit DEFAULT VALUES')
  const rows = () => runOnPostgres('postgres18', database, 'SELECT id FROM slow')
  await expect.poll(rows).toEqual([{ id: 1 }])
})
