/*
 * Compares what CASCADE_SQL predicts with what PostgreSQL itself reports when it runs the same
 * statement. Each case drops something within a transaction, collects the notices and rolls back,
 * so that the query then finds the objects in place again. The statement reaches the query through
 * parseDdl, cascadeStarts and cascadeParams. The last test needs no server and checks only which
 * names cascadeStarts gives for a known schema.
 */
import pg from 'pg'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { createPostgresDatabase, servers } from '../../../../tests/support/servers'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import { KnownTables } from './known-tables'
import { parseDdl } from './parse-ddl'
import { CASCADE_SQL, cascadeParams, cascadeStarts } from './read-cascade'

/**
 * Covers the ways in which one object can depend on another. A BEGIN ATOMIC body is tracked by the
 * server, while a body in quotes is not, so `takes_row` depends on `t` only through its argument.
 */
const setup = `
  CREATE TABLE t (id int PRIMARY KEY, a int, b int, double_a int GENERATED ALWAYS AS (a * 2) STORED);
  CREATE INDEX ON t (a);
  CREATE VIEW v AS SELECT id, a FROM t;
  CREATE MATERIALIZED VIEW m AS SELECT * FROM v;
  CREATE UNIQUE INDEX ON m (id);
  CREATE SCHEMA "Far";
  CREATE VIEW "Far"."Last" AS SELECT a FROM m;
  CREATE TABLE child (t_id int REFERENCES t, whole t, c int);
  CREATE FUNCTION counted() RETURNS bigint LANGUAGE sql BEGIN ATOMIC SELECT count(a) FROM t; END;
  CREATE FUNCTION takes_row(t) RETURNS int LANGUAGE sql AS 'SELECT 1';
  CREATE TABLE other (q int, w int DEFAULT counted());
  CREATE POLICY p ON other USING (EXISTS (SELECT FROM t WHERE a = q));
  CREATE POLICY own ON t USING (a > 1);
  CREATE RULE r AS ON INSERT TO other DO ALSO INSERT INTO t (id, a) VALUES (1, 2);
  CREATE FUNCTION noop() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NEW; END';
  CREATE TRIGGER tr BEFORE UPDATE OF a ON t FOR EACH ROW EXECUTE FUNCTION noop();
  CREATE TRIGGER from_elsewhere BEFORE INSERT ON other FOR EACH ROW WHEN (NEW.q > 0) EXECUTE FUNCTION noop();
  CREATE TABLE heir (z int) INHERITS (t);
  CREATE VIEW of_heir AS SELECT a FROM heir;
  CREATE TABLE parts (k int PRIMARY KEY, l int) PARTITION BY RANGE (k);
  CREATE TABLE parts_1 PARTITION OF parts FOR VALUES FROM (0) TO (10);
  CREATE MATERIALIZED VIEW of_part AS SELECT l FROM parts_1;
  CREATE TABLE to_parts (k int REFERENCES parts);
  CREATE TYPE mood AS ENUM ('good', 'bad');
  CREATE TABLE people (id int, mood mood, moods mood[]);
  CREATE FUNCTION is_good(mood) RETURNS bool LANGUAGE sql AS 'SELECT true'`

describe.each(['postgres15', 'postgres18'] as const)('%s', (server) => {
  let database: pg.Client

  beforeAll(async () => {
    database = new pg.Client({ ...servers[server], database: await createPostgresDatabase(server) })
    await database.connect()
    await database.query(setup)
  })
  afterAll(() => database.end())

  test.each([
    ['DROP TABLE t CASCADE', 12],
    ['DROP TABLE t, parts CASCADE', 14],
    ['DROP TABLE IF EXISTS public.other, missing CASCADE', 0],
    ['DROP VIEW v CASCADE', 2],
    ['DROP MATERIALIZED VIEW m CASCADE', 1],
    ['ALTER TABLE t DROP a CASCADE, DROP COLUMN b', 12],
    ['ALTER TABLE t DROP CONSTRAINT t_pkey CASCADE', 1],
    ['ALTER TABLE parts DROP l CASCADE', 1],
    ['DROP SCHEMA "Far" CASCADE', 1],
    ['DROP TYPE mood CASCADE', 3],
  ])('%s takes along what the server then says', async (sql, count) => {
    const notices: string[] = []
    // A single object is named in the message itself, several are listed in the detail, one to a
    // line.
    const hear = ({ message = '', detail = '' }) => notices.push(message, ...detail.split('\n'))
    database.on('notice', hear)
    await database.query('BEGIN')
    // Rolls back even when the statement fails, so that the next case does not start in a broken
    // transaction.
    await database.query(sql).finally(() => database.query('ROLLBACK'))
    database.off('notice', hear)
    // The lookahead leaves out the summary, such as `drop cascades to 12 other objects`.
    const said = notices.flatMap((line) => /^drop cascades to (?!\d)(.*)/.exec(line)?.[1] ?? [])

    const params = cascadeParams(cascadeStarts(sql, parseDdl(sql), KnownTables.none))
    const { rows } = await database.query<{ pg_describe_object: string }>(CASCADE_SQL, params)
    expect(rows.map((row) => row.pg_describe_object).sort()).toEqual(said.sort())
    // Keeps a case from passing just because both lists lack the same object.
    expect(said).toHaveLength(count)
  })
})

test.each([
  ['DROP TABLE far CASCADE', ['"app"."far"']],
  ['DROP TYPE mood CASCADE', ['"app"."mood"']],
  ['DROP TABLE new_one, public.orders CASCADE', ['"new_one"', '"public"."orders"']],
  ['DROP TABLE far, orders CASCADE', []],
  ['ALTER TABLE orders DROP id CASCADE', []],
])('%s asks for no table that the search path may hide', (sql, names) => {
  const table = (schema: string, name: string) => ({
    schema,
    name,
    kind: 'table',
    rowCountEstimate: null,
  })
  // `far` exists only in `app`, so it can be given its schema, while `orders` exists in both and
  // leaves the result empty unless the statement names one.
  const schema = SchemaInfo.parse({
    schemas: [{ name: 'app' }, { name: 'public' }],
    tables: [table('app', 'orders'), table('app', 'far'), table('public', 'orders')],
    columns: [],
    types: [{ schema: 'app', name: 'mood', kind: 'enum' }],
  })
  const starts = cascadeStarts(sql, parseDdl(sql), KnownTables.of(schema))
  expect(starts.map(({ name }) => name)).toEqual(names)
})
