// What the definition says has to be all there is: each relation is dropped, made again from its own
// definition, and has to read the same.

import { expect, test } from 'vitest'
import { catalogOf } from '../../../../tests/support/postgres-catalog'
import { withSqlEngine } from '../../../../tests/support/sql-engines'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { buildTableDdlSql, composeTableDdl } from './postgres-table-definition'

/**
 * Each object carries traits that are easy to lose in a script: quoted and mixed-case names, a
 * semicolon and doubled quotes inside strings, constraints that are NOT VALID, an identity
 * sequence that counts down, a disabled trigger. The foreign key `follows` leads to a column that
 * has a unique index but no constraint.
 */
const setup = `
CREATE COLLATION plain (provider = libc, locale = 'C');
CREATE FOREIGN DATA WRAPPER nowhere;
CREATE SERVER far FOREIGN DATA WRAPPER nowhere;
CREATE FUNCTION nothing() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NULL; END';
CREATE UNLOGGED TABLE "Node" (
  id serial PRIMARY KEY, "order" int GENERATED ALWAYS AS IDENTITY, parent int REFERENCES "Node",
  twice int GENERATED ALWAYS AS (parent * 2) STORED, code text COLLATE plain DEFAULT 'a;b' NOT NULL,
  CONSTRAINT "a check" CHECK (code <> ''), UNIQUE (code));
CREATE UNIQUE INDEX by_order ON "Node" ("order");
ALTER TABLE "Node" ADD CONSTRAINT follows FOREIGN KEY (parent) REFERENCES "Node" ("order");
CREATE CONSTRAINT TRIGGER checks AFTER INSERT ON "Node" FOR EACH ROW EXECUTE FUNCTION nothing();
COMMENT ON TABLE "Node" IS 'It''s a tree';
COMMENT ON COLUMN "Node"."order" IS 'a\\b';
ALTER TABLE "Node" ENABLE ROW LEVEL SECURITY, FORCE ROW LEVEL SECURITY;
CREATE TABLE events (at date, PRIMARY KEY (at)) PARTITION BY RANGE (at);
CREATE TABLE visits (at date REFERENCES events);
ALTER TABLE visits ENABLE ROW LEVEL SECURITY;
CREATE FOREIGN TABLE stock (n int OPTIONS (column_name 'm')) SERVER far OPTIONS (path 'x');
COMMENT ON FOREIGN TABLE stock IS 'elsewhere';
CREATE TABLE keys (n bigint PRIMARY KEY);
CREATE TABLE parent (id int DEFAULT 1, note text, CHECK (id > 0));
CREATE TABLE child (
  extra bigint GENERATED ALWAYS AS IDENTITY (SEQUENCE NAME "Own" START 1000 INCREMENT -10 MINVALUE -5000
    MAXVALUE 2000 CACHE 5 CYCLE),
  counted smallserial, CHECK (extra <> 5)) INHERITS (parent) WITH (fillfactor = 70, toast.autovacuum_enabled = off);
INSERT INTO child VALUES (NULL, 'kept as it was');
ALTER SEQUENCE child_counted_seq MAXVALUE 500 CACHE 3;
ALTER TABLE child ALTER id SET DEFAULT 7, ALTER note SET NOT NULL, ALTER note SET STORAGE EXTERNAL,
  ALTER note SET STATISTICS 500, ALTER note SET (n_distinct = 5), REPLICA IDENTITY FULL,
  ADD CONSTRAINT old CHECK (id IS NOT NULL) NOT VALID,
  ADD CONSTRAINT "old key" FOREIGN KEY (extra) REFERENCES keys NOT VALID;
CREATE INDEX "by note" ON child (note);
CREATE STATISTICS together ON id, note FROM child;
ALTER TABLE child CLUSTER ON "by note";
CREATE TRIGGER silent AFTER INSERT ON child FOR EACH ROW EXECUTE FUNCTION nothing();
ALTER TABLE child DISABLE TRIGGER silent, ENABLE ROW LEVEL SECURITY;
CREATE POLICY "own rows" ON child AS RESTRICTIVE FOR UPDATE TO PUBLIC USING (id > 0) WITH CHECK (id < 9);
CREATE RULE ignored AS ON DELETE TO child DO INSTEAD NOTHING;
CREATE TABLE split (id int, at date) PARTITION BY LIST (id);
CREATE INDEX ON split (at);
CREATE VIEW staff WITH (security_barrier) AS SELECT code FROM "Node" WHERE id > 1 WITH CHECK OPTION;
COMMENT ON VIEW staff IS 'people';
CREATE MATERIALIZED VIEW totals AS SELECT count(*) AS n FROM visits;
CREATE INDEX by_n ON totals (n);`

// From version 18 on, NOT NULL is a constraint with a name and properties of its own.
const setup18 = `
CREATE TABLE strict (a int CONSTRAINT must NOT NULL, b int, c int, d int NOT NULL);
ALTER TABLE strict ADD CONSTRAINT later NOT NULL b NOT VALID, ADD CONSTRAINT own NOT NULL c NO INHERIT;`

// Runs against an older server and a newer one. The newer one gets setup18 in addition, as the
// older has no NOT NULL constraints of that kind.
test.each(['postgres15', 'postgres'] as const)('%s: definitions are whole', async (engine) => {
  await withSqlEngine(engine, async (run) => {
    await run(engine === 'postgres' ? setup + setup18 : setup)
    const define = async (name: string) => {
      const { sql, params } = buildTableDdlSql('public', name)
      return composeTableDdl('public', name, await run(sql, params))
    }
    // The order matters, because DROP with CASCADE takes dependents along. `totals` reads from
    // `visits`, `staff` reads from "Node", and `visits` refers to `events`, so each is tested
    // before the relation it depends on is dropped. In the opposite order it would be gone before
    // its own turn.
    const relations = {
      totals: 'MATERIALIZED VIEW',
      staff: 'VIEW',
      child: 'TABLE',
      split: 'TABLE',
      ...(engine === 'postgres' && { strict: 'TABLE' }),
      stock: 'FOREIGN TABLE',
      visits: 'TABLE',
      events: 'TABLE',
      Node: 'TABLE',
    }
    const scripts: Record<string, string> = {}
    for (const [name, kind] of Object.entries(relations)) {
      const script = (scripts[name] = await define(name))
      // The name is quoted so that "Node" keeps its capital letter; unquoted, PostgreSQL would
      // fold it to lower case.
      const before = await catalogOf(run, `"${name}"`)
      await run(`DROP ${kind} "${name}" CASCADE`)
      // The script runs one statement at a time, so the splitter must not cut at the semicolon
      // inside the default 'a;b'.
      for (const sql of splitSqlStatements(script, 'postgres')) await run(sql)
      // Reading the definition again shows that it is stable, but it could leave something out
      // both times. The comparison of the catalogs below catches that, and prints the script when
      // it fails.
      expect(await define(name)).toBe(script)
      expect(await catalogOf(run, `"${name}"`), script).toEqual(before)
    }
    expect(scripts.child).toContain(
      `CREATE POLICY "own rows" ON public.child AS RESTRICTIVE FOR UPDATE TO PUBLIC USING ((id > 0))`,
    )
    // These parts come after CREATE TABLE and from different kinds of row, so each is looked for
    // by itself.
    for (const part of ['DISABLE TRIGGER silent', 'CREATE RULE ignored', 'CREATE STATISTICS']) {
      expect(scripts.child).toContain(part)
    }

    const node = scripts.Node!
    expect(node).toMatch(/^CREATE UNLOGGED TABLE public\."Node" \(/m)
    expect(node).toMatch(/^ {2}code text COLLATE public.plain DEFAULT 'a;b'::text NOT NULL,$/m)
    // The inner parentheses are optional in the pattern, so one pair or two around the expression
    // will pass.
    expect(node).toMatch(/^ {2}twice integer GENERATED ALWAYS AS \(\(?parent \* 2\)?\) STORED,$/m)
    // Expects primary key, unique, check and foreign key in that order, with `follows` at the end
    // because it waits for the index by_order. The capital letter after the name makes the pattern
    // take "a check" as a whole, since `"a` alone is followed by a small c. It also skips CREATE
    // CONSTRAINT TRIGGER, whose next word is the trigger's lower-case name.
    expect([...node.matchAll(/CONSTRAINT (\S+|".*?") [A-Z]/g)].map(([, name]) => name)).toEqual([
      '"Node_pkey"',
      '"Node_code_key"',
      '"a check"',
      '"Node_parent_fkey"',
      'follows',
    ])
    expect(node).toContain(`COMMENT ON TABLE public."Node" IS 'It''s a tree';`)
    expect(node).toContain('FORCE ROW LEVEL SECURITY')
    // `visits` has row security enabled but not forced, so only the ENABLE statement may appear in
    // its script.
    expect(scripts.visits).not.toContain('FORCE')
    // The setup wrote a bare security_barrier and a closing WITH CHECK OPTION. PostgreSQL stores
    // both as options of the view, so both come back inside WITH.
    expect(scripts.staff).toContain('WITH (security_barrier=true, check_option=cascaded)')
    expect(scripts.events).toMatch(/^PARTITION BY RANGE \(at\);$/m)
  })
})
