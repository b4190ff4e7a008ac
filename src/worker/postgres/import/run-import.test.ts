// Files go into a table completely or leave nothing behind.

import { execFileSync } from 'node:child_process'
import {
  closeSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import {
  createPostgresDatabase,
  runOnPostgres,
  type PostgresServer,
} from '../../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../../tests/support/worker'
import type { ImportFormat } from '../../../shared/imports/import-job'

/**
 * Both servers' runs share this folder, so a test that creates a file of its own must choose a
 * name that is still free on the second pass. The named pipe has the server in its name for this
 * reason: mkfifo fails on a path that exists.
 */
const folder = mkdtempSync(join(tmpdir(), 'ketrel-import-'))
const filePath = join(folder, 'file')
/**
 * An empty nullString makes an unquoted empty cell NULL, while a quoted one stays an empty text.
 * With these options the line `2` has NULL for its name, and `3,""` has ''.
 */
const csv = { delimiter: ',', quote: '"', header: true, nullString: '' }

let worker: TestWorker
beforeAll(async () => void (worker = await startWorker()))
afterAll(async () => {
  await worker.stop()
  rmSync(folder, { recursive: true })
})

describe.each<PostgresServer>(['postgres15', 'postgres18'])('on %s', (server) => {
  let database: string
  // Belongs to the connection that was opened last. A job carries it along, and a job with another
  // number is rejected, so whoever breaks the connection has to call connect again before the next
  // import.
  let connectionGen: number

  const connect = async () => {
    const reply = await worker.ask('connect', { config: postgresConfig(server, database) })
    connectionGen = reply.connectionGen!
  }
  // Writes the text to the shared file and imports it, by default into "Items". The options are
  // spread last and can replace any field of the job; with a filePath among them, the text still
  // goes to the shared file, but another one is read.
  const run = async (format: ImportFormat, text: string | Buffer, options = {}) => {
    writeFileSync(filePath, text)
    // A CSV column is found by its position from 0, a JSON value by its key.
    const sources = format === 'csv' ? [0, 1] : ['id', 'name']
    const job = {
      jobId: 'job',
      connectionGen,
      filePath,
      format,
      csv,
      schema: 'public',
      table: 'Items',
      columns: [
        { target: 'id', source: sources[0]! },
        { target: 'Full name', source: sources[1]! },
      ],
      ...options,
    }
    return (await worker.ask('importRun', { job })).result
  }
  // Goes past the worker's session, so it sees what has been committed and can look on while an
  // import is still running.
  const onServer = (sql: string) => runOnPostgres(server, database, sql)
  const items = async () => {
    const rows = await onServer('SELECT id, "Full name" AS name FROM "Items" ORDER BY id')
    return rows.map(({ id, name }) => [id, name])
  }

  beforeAll(async () => {
    database = await createPostgresDatabase(server)
    await onServer(`CREATE TABLE "Items" (id int PRIMARY KEY, "Full name" text);
      CREATE SCHEMA app; CREATE TABLE app.notes (n int)`)
    await connect()
  })
  // TRUNCATE waits for every other lock on these tables. A test whose import left its transaction
  // open after touching them would therefore hold up the next test here.
  beforeEach(() => onServer('TRUNCATE "Items", app.notes'))

  test('an import from a drive that went silent can be cancelled, and leaves no transaction', async () => {
    const pipe = join(folder, `silent-${server}`)
    execFileSync('mkfifo', [pipe])
    // Opened for reading and writing, the pipe has a writer as long as this descriptor lives. The
    // reader gets the two lines and then waits, where otherwise it would see the end of the file.
    // Hence it is closed only after the import has ended.
    const drive = openSync(pipe, 'r+') // answers once, and then no more
    writeSync(drive, 'id,name\n1,Ann\n')
    const importing = run('csv', '', { filePath: pipe })
    // The SELECT names no columns, so each matching session comes back as an empty row, and the
    // number of rows is what counts. One row means that the import has begun its transaction and
    // is waiting for the file.
    const open = () =>
      onServer(`SELECT FROM pg_stat_activity
        WHERE datname = current_database() AND state = 'idle in transaction'`)
    await expect.poll(open).toHaveLength(1)
    await worker.ask('importCancel', { jobId: 'job' })
    expect(await importing).toMatchObject({ ok: false, cancelled: true })
    expect([await open(), await items()]).toEqual([[], []])
    closeSync(drive)
  })

  // The three texts describe the same rows with different obstacles: a byte order mark, a line
  // break inside quotes, blank lines, a record with too few fields, a number given as a string,
  // keys in another order, and both kinds of line ends. A missing field or key and a JSON null
  // become NULL; an empty text stays empty.
  test.each<[ImportFormat, string]>([
    ['csv', '\uFEFFid,name\n1,"Ann, \nB"\n\n2\n3,""\n'],
    ['json', '[{"id": 1, "name": "Ann, \\nB"}, {"id": "2"}, {"name": "", "id": 3}]'],
    ['ndjson', '{"id": 1, "name": "Ann, \\nB"}\r\n\r\n{"id": 2, "name": null}\n{"id":3,"name":""}'],
  ])('the rows of a %s file arrive as they are', async (format, text) => {
    expect(await run(format, text)).toEqual({
      jobId: 'job',
      ok: true,
      rowsRead: 3,
      rowsImported: 3,
    })
    expect(await items()).toEqual([
      [1, 'Ann, \nB'],
      [2, null],
      [3, ''],
    ])
  })

  test('what was exported as JSON comes back the same', async () => {
    // Each value would show a careless conversion. 12345678901234567.89 has more digits than a
    // JavaScript number can hold, 1.50 would lose its zero, the JSON text "123" would turn into a
    // number without its quotes, and the notes look like JSON but are plain text.
    const values = `
      SELECT 1 AS id, 1::numeric AS n, '"123"'::jsonb AS doc, '1'::json AS raw, 'true' AS note
      UNION ALL SELECT 2, 12345678901234567.89, '"true"', '"a scalar"', '1.50'
      UNION ALL SELECT 3, 1.50, '[1.50, {"a": "b"}]', '12345678901234567.89', '{"x":1}'`
    // The domain is here because the column's own type is app.doc, which has no entry among the
    // JSON kinds. It is treated as JSON only since its type is first resolved to jsonb.
    await onServer(`DROP TABLE IF EXISTS app.docs; DROP DOMAIN IF EXISTS app.doc;
      CREATE DOMAIN app.doc AS jsonb;
      CREATE TABLE app.docs (id bigint, n numeric, doc app.doc, raw json, note text)`)
    const path = join(folder, 'exported.json')
    const job = { format: 'json' as const, filePath: path, jobId: 'export' }
    await worker.ask('exportQuery', { ...job, sql: values })
    const columns = ['id', 'n', 'doc', 'raw', 'note'].map((name) => ({
      target: name,
      source: name,
    }))
    const text = readFileSync(path, 'utf8')
    const result = await run('json', text, { schema: 'app', table: 'docs', columns })
    expect(result.error).toBeUndefined()
    // The server turns both sides into text, so that no conversion to JavaScript values can hide a
    // lost digit or zero.
    const asText = 'id::text, n::text, doc::text, raw::text, note'
    expect(await onServer(`SELECT ${asText} FROM app.docs ORDER BY id`)).toEqual(
      await onServer(`SELECT ${asText} FROM (${values}) v ORDER BY id`),
    )
  })

  // Read with the month first, 04.03.2024 would become 2024-04-03 without any error. The text
  // column beside it must keep its characters as they are.
  test.each<[ImportFormat, string]>([
    ['csv', 'day,note\n04.03.2024,04.03.2024\n'],
    ['json', '[{"day": "04.03.2024", "note": "04.03.2024"}]'],
  ])('a date with dots in a %s file begins with the day', async (format, text) => {
    await onServer('DROP TABLE IF EXISTS app.days; CREATE TABLE app.days (day date, note text)')
    const columns = ['day', 'note'].map((target, at) => ({
      target,
      source: format === 'csv' ? at : target,
    }))
    const result = await run(format, text, { schema: 'app', table: 'days', columns })
    expect(result.error).toBeUndefined()
    expect(await onServer('SELECT day::text, note FROM app.days')).toEqual([
      { day: '2024-03-04', note: '04.03.2024' },
    ])
  })

  test('an empty cell in quotes is NULL wherever the server refuses it', async () => {
    // The names serve three times: as column types, as the header of the file, and as the question
    // to takes_empty. Since numeric(9,2) contains a comma, the file is delimited by semicolons.
    const types = [
      ...['integer', 'numeric(9,2)', 'real', 'date', 'timestamptz', 'interval', 'boolean', 'uuid'],
      ...['json', 'jsonb', 'inet', 'int[]', 'text[]', 'tstzrange', 'point', 'app.mood', 'app.age'],
      ...[
        'text',
        'varchar(5)',
        'char(2)',
        'citext',
        'bytea',
        'xml',
        'tsvector',
        'varbit',
        '"char"',
      ],
      ...['hstore', 'app.ltree', 'app.label'],
    ]
    // takes_empty casts '' to the type and returns false when that raises an error. So the
    // expectation comes from the server under test and needs no list kept by hand. The types in
    // schema app are written with their schema, as it is not on the search path.
    await onServer(`CREATE EXTENSION citext; CREATE EXTENSION hstore;
      CREATE EXTENSION ltree SCHEMA app; CREATE TYPE app.mood AS ENUM ('fine');
      CREATE DOMAIN app.age AS int; CREATE DOMAIN app.label AS text;
      CREATE TABLE app.many (${types.map((type, at) => `c${at} ${type}`).join()});
      CREATE FUNCTION takes_empty(type text) RETURNS boolean LANGUAGE plpgsql AS
        $$ BEGIN EXECUTE format('SELECT ''''::%s', type); RETURN true;
        EXCEPTION WHEN others THEN RETURN false; END $$`)
    const columns = types.map((_, at) => ({ target: `c${at}`, source: at }))
    const text = `${types.join(';')}\n${types.map(() => '""').join(';')}`
    const options = { schema: 'app', table: 'many', columns, csv: { ...csv, delimiter: ';' } }
    expect((await run('csv', text, options)).error).toBeUndefined()
    const takes = 'SELECT type FROM unnest($1::text[]) type WHERE takes_empty(type)'
    const accepted = await runOnPostgres(server, database, takes, [types])
    const [row] = await onServer('SELECT * FROM app.many')
    // Both lists are in the order of types, so they can be compared directly: a column that is not
    // NULL must have a type that accepts ''.
    expect(types.filter((_, at) => row![`c${at}`] !== null)).toEqual(
      accepted.map(({ type }) => type),
    )
  })

  // Three keys have no column, but just one is reported. `price` holds null, so nothing is lost
  // with it; `note` is among the fileColumns, so it was known to be unmapped; `size` is neither.
  test('a key that the preview did not show is not lost without a word', async () => {
    const text = '{"id":1,"name":"Ann"}\n{"id":2,"price":null,"size":5,"note":"x"}'
    const options = { fileColumns: ['id', 'name', 'note'] }
    expect(await run('ndjson', text, options)).toMatchObject({ ok: true, leftOut: ['size'] })
  })

  const rows = (count: number) => Array.from({ length: count }, (_, n) => `${n},name ${n}`)
  test.each<[string, ImportFormat, string | Buffer, object, object]>([
    [
      'a value of another type',
      'csv',
      ['id,name', ...rows(1_233), 'x,', ...rows(500)].join('\n'),
      {},
      { row: 1_235, sample: 'x | NULL', message: 'invalid input syntax for type integer: "x"' },
    ],
    [
      'a postcode that would lose its zero in a column of numbers, as the first rows suggested it',
      'csv',
      ['id,name', ...rows(600), '01067,Dresden'].join('\n'),
      {
        columns: [{ target: 'id', source: 0, proposedType: 'integer' }],
      },
      {
        row: 602,
        sample: '01067',
        message: expect.stringMatching(/"id" got the type integer.* such as text/) as string,
      },
    ],
    [
      'a key that occurs twice',
      'csv',
      'id,name\n1,"a\nb"\n2,\n1,again\n',
      {},
      {
        row: 5,
        sample: '1 | again',
        message: expect.stringMatching(/^duplicate key .* — Key \(id\)=\(1\) already/) as string,
      },
    ],
    [
      'a bad row below the lines above the table, in which the file begins',
      'csv',
      'Bank of Ulm\n"Main Street\n5"\nid,name\n1,Ann\nx,Bo\n',
      { csv: { ...csv, linesAbove: 3 } },
      { row: 6, sample: 'x | Bo', message: 'invalid input syntax for type integer: "x"' },
    ],
    [
      'an open quote',
      'csv',
      'id,name\n1,"a',
      {},
      { row: 2, message: 'The file ends inside a quoted field (unbalanced quote)' },
    ],
    [
      'a value that is cut in two by its delimiter',
      'csv',
      'id,name\n1,Ann,\n2,Smith, Bo\n',
      { fileColumns: ['id', 'name'] },
      { row: 3, sample: '2 | Smith |  Bo', message: expect.stringContaining('3 fields') as string },
    ],
    [
      'another encoding',
      'csv',
      Buffer.concat([
        Buffer.from(['id,name', ...rows(20_000), '-1,Zoë\n'].join('\n')),
        Buffer.from('-2,Zoë\n', 'latin1'),
      ]),
      {},
      { row: 20_003, message: expect.stringContaining('not UTF-8') as string },
    ],
    [
      'a broken object',
      'ndjson',
      '{"id":1}\n\n{"id":2}\n{"id":}',
      {},
      { row: 3, sample: '{"id":}', message: expect.any(String) as string },
    ],
    [
      'an element that is none',
      'json',
      '[{"id":1}, {"id":2}, 3]',
      {},
      { row: 3, message: 'Every array element must be an object' },
    ],
    [
      'a column name that is too long',
      'csv',
      'id\n1',
      { columns: [{ target: 'n'.repeat(64), source: 0 }] },
      {
        row: 2,
        sample: '1',
        message: `Column name "${'n'.repeat(64)}" is longer than 63 bytes`,
      },
    ],
    ['no columns', 'csv', 'id\n1', { columns: [] }, { message: 'Map at least one column' }],
  ])('%s leaves nothing, not even the new table', async (_, format, text, options, error) => {
    // Runs in the transaction of the import, so the table must vanish with the rows when the file
    // fails.
    const preStatements = ['CREATE TABLE app.fresh (n int)']
    const result = await run(format, text, { preStatements, ...options })
    expect(result).toMatchObject({ ok: false, rowsImported: 0 })
    expect(result.error).toEqual(error)
    expect(await items()).toEqual([])
    // to_regclass returns NULL for a name that does not exist, where a cast to regclass would
    // raise an error.
    expect(await onServer(`SELECT to_regclass('app.fresh') AS found`)).toEqual([{ found: null }])
  })

  test('a SQL file runs as one transaction and leaves the session as it was', async () => {
    // Gives the session a setting of its own before the import. The file changes search_path
    // several times and also has a RESET ALL, which must not wipe this value out.
    await worker.query(`SET search_path = "$user", public, pg_temp`)
    const settings = `SELECT name, setting FROM pg_settings WHERE source = 'session'`
    // Asked through the worker, because settings of a session are visible in that session alone.
    const before = await worker.query(settings)
    const body = `BEGIN PERFORM set_config('a.b', 'c', false); END`
    // Stands in the middle of an INSERT and ends with a semicolon inside the comment, which must
    // not end the statement. The line break after it lets the VALUES count again.
    const padding = `-- ${'x'.repeat(1_100_000)};\n`
    // `notes` is found without its schema only if the search_path set by the file holds for the
    // statements after it. The é arrives intact because the encoding is set to UTF8 in place of
    // LATIN1, and the call of set_config inside the string must stay a string.
    const text = `--\n-- Database dump\n--\n\n\\restrict k9\n\n-- from version 15
      BEGIN;
      SET client_encoding = 'LATIN1'; SET statement_timeout = 0; SET SESSION work_mem = '9MB';
      SET transaction_timeout = 0;
      SET SESSION CHARACTERISTICS AS TRANSACTION READ ONLY;
      SELECT pg_catalog.set_config('search_path', 'app', false);
      CREATE FUNCTION f() RETURNS void LANGUAGE plpgsql AS $$ ${body} $$;
      INSERT INTO notes ${padding} VALUES (1), (2);
      RESET work_mem; RESET ALL; SET search_path TO app;
      INSERT INTO public."Items" VALUES (1, 'é; set_config(''a'', ''b'', false)');
      COMMIT;\n--\n\n\\unrestrict k9\n\n`
    // Version 15 does not know this setting. The statement is then left out, reported by name and
    // not counted, which makes 10 instead of 11.
    const isKnown = server === 'postgres18' // `transaction_timeout`
    const statements = isKnown ? 11 : 10
    expect(await run('sql', text)).toMatchObject({
      ok: true,
      statements,
      rowsRead: statements,
      rowsImported: 3,
      ...(!isKnown && { leftOut: ['transaction_timeout'] }),
    })
    expect(await items()).toEqual([[1, `é; set_config('a', 'b', false)`]])
    // The body still says false: a CREATE statement is passed on unchanged, though it contains a
    // call that would be made local elsewhere.
    expect(await onServer(`SELECT prosrc FROM pg_proc WHERE proname = 'f'`)).toEqual([
      { prosrc: ` ${body} ` },
    ])
    expect((await worker.query(settings)).rows).toEqual(before.rows)
  })

  // The keywords must be recognised with comments before and between them. In each case the INSERT
  // has already succeeded, so statements is 1, and its row must be gone nevertheless.
  test.each([
    ['ROLLBACK', 'Transaction control (ROLLBACK) is not allowed in an imported file'],
    ['/**/ PREPARE /**/ TRANSACTION $$x$$', 'Transaction control (PREPARE TRANSACTION) is not'],
    [`COMMIT PREPARED 'x'`, 'COMMIT PREPARED cannot run inside a transaction block'],
    ['COPY app.notes FROM STDIN', 'use “Restore database…” for a dump'],
    ['SELECT 1 / 0', 'division by zero'],
  ])('%s in a SQL file undoes what came before', async (statement, message) => {
    const result = await run('sql', `INSERT INTO app.notes VALUES (1);\n${statement};\nSELECT 1`)
    expect(result).toMatchObject({
      ok: false,
      rowsImported: 0,
      statements: 1,
      error: { row: 2, sample: statement },
    })
    expect(result.error!.message).toContain(message)
    expect(await onServer('SELECT FROM app.notes')).toEqual([])
  })

  test('after an import with ids, the application can go on inserting', async () => {
    await onServer(`CREATE TABLE "Orders" (id serial PRIMARY KEY, "Full name" text);
      CREATE TABLE tickets (id int GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY, "Full name" text)`)
    // Takes the id from the sequence, as an application would, and thereby shows where the
    // sequence stands.
    const insert = (table: string) => onServer(`INSERT INTO "${table}" DEFAULT VALUES RETURNING id`)
    for (const table of ['Orders', 'tickets']) {
      const { numbering } = await run('csv', 'id,name\n7,Ann', { table })
      // The new sequence stands at 1 and the highest id is 7, so it is moved to 7 and hands out 8.
      // After the import of id 3, the highest id is 8, which was already handed out: nothing is
      // moved, and there is no message.
      expect(numbering).toEqual({ message: expect.stringContaining('after 7'), isBehind: false })
      expect(await insert(table)).toEqual([{ id: 8 }])
      expect(await run('csv', 'id,name\n3,Bo', { table })).not.toHaveProperty('numbering')
      expect(await insert(table)).toEqual([{ id: 9 }])
    }

    // Files have the last id of all for "unknown". Nothing could follow it.
    const { numbering } = await run('csv', 'id,name\n2147483647,?\n12,Di', { table: 'Orders' })
    // The highest id below the limit of the column is 12, so the sequence goes there and the next
    // id is 13.
    expect(numbering!.message).toContain('after 12. 2147483647, the last one possible, is passed')
    expect(await insert('Orders')).toEqual([{ id: 13 }])

    // An application's login may take numbers from the sequence, and not read it.
    await onServer(`GRANT INSERT, SELECT ON "Orders" TO pg_read_all_settings;
      GRANT USAGE ON "Orders_id_seq" TO pg_read_all_settings`)
    // A predefined role saves creating one. With USAGE alone it sees the position of the sequence
    // through pg_sequences, but setval needs UPDATE. Id 10 is below 13, so setval is not called
    // and nothing is refused; id 14 would have to move the sequence, and that fails.
    const options = { table: 'Orders', preStatements: ['SET LOCAL ROLE pg_read_all_settings'] }
    expect(await run('csv', 'id,name\n10,Ed', options)).not.toHaveProperty('numbering')
    expect(await run('csv', 'id,name\n14,Flo', options)).toMatchObject({
      numbering: { isBehind: true },
    })

    await onServer('GRANT SELECT, INSERT ON tickets TO pg_monitor')
    const preStatements = ['SET LOCAL ROLE pg_monitor']
    const refused = await run('csv', 'id,name\n20,Cy', { table: 'tickets', preStatements })
    // The refusal undoes just the attempt to move the sequence; the imported row is kept.
    expect(refused).toMatchObject({ ok: true, rowsImported: 1, numbering: { isBehind: true } })
    // Takes the statement out of the message and runs it as the owner, so the advice is tested as
    // a user would copy it.
    const [, advice = ''] = /(SELECT setval.*;)/.exec(refused.numbering!.message) ?? []
    await onServer(advice)
    expect(await insert('tickets')).toEqual([{ id: 21 }])
  })

  test('a cancel takes effect at once and leaves the table as it was', async () => {
    // The worker collects events across tests. Emptied here, the list makes the count below and
    // the entry at index 2 belong to this import.
    worker.events.length = 0
    // Each batch takes its time, or a fast machine could be done before the cancel.
    const preStatements = [
      `CREATE FUNCTION dawdle() RETURNS trigger LANGUAGE plpgsql AS
        $$ BEGIN PERFORM pg_sleep(0.1); RETURN NULL; END $$`,
      'CREATE TRIGGER dawdle BEFORE INSERT ON "Items" EXECUTE FUNCTION dawdle()',
    ]
    // The trigger fires once for each INSERT statement, so each batch takes at least 0.1 seconds.
    // It is created inside the import's transaction and disappears with the cancel.
    const running = run('csv', `id,name\n${rows(300_000).join('\n')}`, { preStatements })
    await expect.poll(() => worker.events.length).toBeGreaterThan(2)
    await worker.ask('importCancel', { jobId: 'job' })
    // How far the reading got differs from run to run, so rowsRead is checked apart, against the
    // total.
    const { rowsRead, ...result } = await running
    expect(result).toMatchObject({ ok: false, cancelled: true, rowsImported: 0 })
    expect(rowsRead).toBeLessThan(300_000)
    expect(await items()).toEqual([])
    expect(worker.events[2]).toMatchObject({
      kind: 'importProgress',
      id: 'import-progress',
      progress: { jobId: 'job', rowsRead: expect.any(Number) as number },
    })
  })

  test('a connection that breaks during the commit leaves the outcome open, and says so', async () => {
    // Being deferred, the trigger sleeps during the COMMIT and not during the INSERT, which leaves
    // time to end the connection just there. It stays on app.notes afterwards: a later test in
    // this block that commits rows to that table would wait 20 seconds for each.
    await onServer(`CREATE FUNCTION wait() RETURNS trigger LANGUAGE plpgsql AS
        $$ BEGIN PERFORM pg_sleep(20); RETURN NULL; END $$;
      CREATE CONSTRAINT TRIGGER wait AFTER INSERT ON app.notes DEFERRABLE INITIALLY DEFERRED
        FOR EACH ROW EXECUTE FUNCTION wait()`)
    const running = run('sql', 'INSERT INTO app.notes VALUES (1)')
    const kill = `SELECT pg_terminate_backend(pid) FROM pg_stat_activity
      WHERE wait_event = 'PgSleep' AND datname = current_database()`
    // Each poll both looks for the sleeping session and ends it. Until the commit has begun it
    // finds none; the one row then means that the connection was cut.
    await expect.poll(() => onServer(kill)).toHaveLength(1)
    expect((await running).error!.message).toMatch(/^connection lost.* check whether the rows are/)
    // The old connection is gone, and the next test needs a live one with its number.
    await connect()
  })

  test('it needs a session without an open transaction, and a file', async () => {
    expect((await run('csv', '', { filePath: join(folder, 'gone') })).error!.message).toMatch(
      /^Cannot read the file: ENOENT/,
    )
    await worker.ask('beginTxn', {})
    expect((await run('csv', 'id\n1')).error!.message).toMatch(/^A transaction is open/)
    // An outdated number rejects the request itself, while the two refusals above come back as a
    // result with an error.
    await expect(run('csv', 'id\n1', { connectionGen: 0 })).rejects.toThrow(
      'opened anew after this import',
    )
    await worker.ask('rollbackTxn', {})
  })
})
