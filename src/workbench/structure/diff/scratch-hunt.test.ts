import { afterAll, beforeAll, expect, test } from 'vitest'
import { createPostgresDatabase, runOnPostgres, type PostgresServer } from '../../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../../tests/support/worker'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import { buildMigration } from './build-migration'
import { computeDiff } from './compute-diff'

let worker: TestWorker
beforeAll(async () => void (worker = await startWorker()))
afterAll(() => worker.stop())
async function schemaOf(server: PostgresServer, database: string): Promise<SchemaInfo> {
  await worker.ask('connect', { config: postgresConfig(server, database) })
  return SchemaInfo.parse((await worker.ask('introspect', {})).info)
}
const scriptFor = (from: SchemaInfo, to: SchemaInfo) => buildMigration(computeDiff(from, to), from, to)
const u = 'ü'.repeat(31)
const cases: [string, string, string][] = [
  ['views on views', `CREATE TABLE t (a int); CREATE VIEW a_v AS SELECT a FROM t; CREATE VIEW b_v AS SELECT a FROM a_v;`, `CREATE TABLE t (a int);`],
  ['view on matview', `CREATE TABLE t (a int); CREATE MATERIALIZED VIEW a_v AS SELECT a FROM t; CREATE VIEW b_v AS SELECT a FROM a_v; CREATE MATERIALIZED VIEW c_v AS SELECT a FROM b_v`, `CREATE TABLE t (a int);`],
  ['inheritance', `CREATE TABLE a (x int); CREATE TABLE b (y int) INHERITS (a);`, `CREATE TABLE c (a int);`],
  ['inheritance add', `CREATE TABLE a (x int); CREATE TABLE b (y int) INHERITS (a);`, `CREATE TABLE a (x int, z int); CREATE TABLE b (y int) INHERITS (a);`],
  ['inheritance new', ``, `CREATE TABLE a (x int, z int); CREATE TABLE b (y int) INHERITS (a);`],
  ['inheritance type', `CREATE TABLE a (x int, k int); CREATE TABLE b (y int) INHERITS (a);`, `CREATE TABLE a (x bigint not null); CREATE TABLE b (y int) INHERITS (a);`],
  ['odd names', `CREATE TABLE "50% ""off"" ${u}" ("a%b" int, "Sel ect" text, "user" int);`, `CREATE TABLE "50% ""off"" ${u}" ("a%b" bigint, "order" text, "user" text, "'; --" int); CREATE TABLE "sel'ect" ("${u}" int primary key, "a\nb" int references "sel'ect"); CREATE INDEX "i%x" ON "sel'ect" ("a\nb")`],
  ['pk change', `CREATE TABLE t (a int primary key, b int);`, `CREATE TABLE t (a int, b int primary key);`],
  ['array default/enum', `CREATE TYPE mood AS ENUM ('a','b'); CREATE TABLE t (a int);`, `CREATE TYPE mood AS ENUM ('a','b'); CREATE TABLE t (a int, m mood default 'a', ms mood[] default '{a,b}', ts timestamptz(3) default now(), iv interval day to second default '1 day', b bit varying(4) default B'101', x "char" default 'c', y numeric(5,2)[] default '{1.1}', z int4range default '[1,2)', n money default 5); CREATE TABLE q (m mood not null default 'a', c text collate "C", d oid, e regclass default 'q'::regclass, arr int[] default ARRAY[1,2], j jsonb default '{"a":";"}', txt text default 'it''s; -- "x"', bs text default E'a\\\\b''c', g text generated always as (upper(c)) stored, neg int default -5, negb bigint default -5, dbl float8 default 'NaN', cur text default current_user, chk int default (1 + 2) * 3, tz timestamp default (now() at time zone 'utc'))`],
  ['bigserial in smaller', `CREATE TABLE t (a int);`, `CREATE SEQUENCE s; CREATE TABLE t (a int, b bigint default nextval('s'), c text default 'X' || nextval('s')::text); `],
  ['exclusion/partial/expr idx', ``, `CREATE TABLE t (a int, r int4range, EXCLUDE USING gist (r WITH &&), unique nulls distinct (a)); CREATE UNIQUE INDEX e ON t (lower(a::text)) WHERE a > 0; CREATE INDEX inc ON t (a) INCLUDE (r);`],
  ['self and mutual fk', `CREATE TABLE a (id int primary key, b int); CREATE TABLE b (id int primary key, a int references a); ALTER TABLE a ADD FOREIGN KEY (b) REFERENCES b;`, `CREATE TABLE c (id int primary key, d int, p int references c); CREATE TABLE d (id int primary key, c int references c deferrable initially deferred); ALTER TABLE c ADD FOREIGN KEY (d) REFERENCES d;`],
  ['fk type change', `CREATE TABLE a (id int primary key); CREATE TABLE b (a int references a);`, `CREATE TABLE a (id bigint primary key); CREATE TABLE b (a bigint references a);`],
  ['fk type to text', `CREATE TABLE a (id int primary key); CREATE TABLE b (a int references a);`, `CREATE TABLE a (id text primary key); CREATE TABLE b (a text references a);`],
  ['default in way', `CREATE TABLE a (x boolean default false, s text default 'a');`, `CREATE TABLE a (x int default 0, s int default 1);`],
  ['generated virtual-ish', `CREATE TABLE a (x int, y int);`, `CREATE TABLE a (x int, y int generated always as (x+1) stored);`],
  ['generated to plain', `CREATE TABLE a (x int, y int generated always as (x+1) stored);`, `CREATE TABLE a (x int, y int);`],
  ['view uses changed', `CREATE TABLE a (x int, y int); CREATE VIEW v AS SELECT x, y FROM a`, `CREATE TABLE a (x bigint); CREATE VIEW v AS SELECT x FROM a`],
  ['subpartition drop', `CREATE TABLE p (a int, b int) PARTITION BY LIST (a); CREATE TABLE p1 PARTITION OF p FOR VALUES IN (1) PARTITION BY LIST (b); CREATE TABLE p11 PARTITION OF p1 FOR VALUES IN (1)`, ``],
  ['subpartition keep leaf', `CREATE TABLE p (a int, b int) PARTITION BY LIST (a); CREATE TABLE p1 PARTITION OF p FOR VALUES IN (1) PARTITION BY LIST (b); CREATE TABLE p11 PARTITION OF p1 FOR VALUES IN (1); insert into p values (1,1)`, `CREATE TABLE p11 (a int, b int, c int)`],
  ['partition moved parent', `CREATE TABLE p (a int) PARTITION BY LIST (a); CREATE TABLE p1 PARTITION OF p FOR VALUES IN (1); CREATE TABLE q (a int) PARTITION BY LIST (a); insert into p values (1)`, `CREATE TABLE p (a int) PARTITION BY LIST (a);  CREATE TABLE q (a int) PARTITION BY LIST (a); CREATE TABLE p1 PARTITION OF q FOR VALUES IN (1);`],
  ['table became partition', `CREATE TABLE q (a int) PARTITION BY LIST (a); CREATE TABLE p1 (a int); insert into p1 values (1)`, `CREATE TABLE q (a int, b int) PARTITION BY LIST (a); CREATE TABLE p1 PARTITION OF q FOR VALUES IN (1);`],
  ['new serial on keep', `CREATE TABLE a (id int);`, `CREATE TABLE a (id serial);`],
  ['postgis', ``, `CREATE EXTENSION IF NOT EXISTS postgis; CREATE TABLE g (id int, p geometry(Point,4326))`],
]
test.each<PostgresServer>(['postgres15'])('on %s', async (server) => {
  for (const [name, OLD, NEW] of cases) {
    try {
      const old = await createPostgresDatabase(server)
      const wanted = await createPostgresDatabase(server)
      if (OLD) await runOnPostgres(server, old, OLD)
      await runOnPostgres(server, wanted, NEW || 'SELECT 1')
      const to = await schemaOf(server, wanted)
      const script = scriptFor(await schemaOf(server, old), to)
      try {
        await runOnPostgres(server, old, script)
        const rest = scriptFor(await schemaOf(server, old), to)
        const left = rest.split('\n').filter((line) => !line.startsWith('--'))
        console.log(left.length ? 'LEFT' : 'ok', name, left.join('\n'), left.length ? script : '', /could not/.test(script) ? script : '')
      } catch (e) { console.log('FAIL', name, (e as Error).message, '\n' + script) }
    } catch (e) { console.log('SETUP', name, (e as Error).message) }
  }
}, 120000)
