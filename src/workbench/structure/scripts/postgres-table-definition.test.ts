// What the definition says has to be all there is: each relation is dropped, made again from its own
// definition, and has to read the same.

import { expect, test } from 'vitest'
import { withSqlEngine } from '../../../../tests/support/sql-engines'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { buildTableDdlSql, composeTableDdl } from './postgres-table-definition'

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
CREATE VIEW staff WITH (security_barrier) AS SELECT code FROM "Node" WHERE id > 1 WITH CHECK OPTION;
COMMENT ON VIEW staff IS 'people';
CREATE MATERIALIZED VIEW totals AS SELECT count(*) AS n FROM visits;
CREATE INDEX by_n ON totals (n);`

test.each(['postgres15', 'postgres'] as const)('%s: definitions are whole', async (engine) => {
  await withSqlEngine(engine, async (run) => {
    await run(setup)
    const define = async (name: string) => {
      const { sql, params } = buildTableDdlSql('public', name)
      return composeTableDdl('public', name, await run(sql, params))
    }
    const relations = {
      totals: 'MATERIALIZED VIEW',
      staff: 'VIEW',
      stock: 'FOREIGN TABLE',
      visits: 'TABLE',
      events: 'TABLE',
      Node: 'TABLE',
    }
    const scripts: Record<string, string> = {}
    for (const [name, kind] of Object.entries(relations)) {
      const script = (scripts[name] = await define(name))
      await run(`DROP ${kind} "${name}" CASCADE`)
      for (const sql of splitSqlStatements(script, 'postgres')) await run(sql)
      expect(await define(name)).toBe(script)
    }

    const node = scripts.Node!
    expect(node).toMatch(/^CREATE UNLOGGED TABLE public\."Node" \(/m)
    expect(node).toMatch(/^ {2}code text COLLATE public.plain DEFAULT 'a;b'::text NOT NULL,$/m)
    expect(node).toMatch(/^ {2}twice integer GENERATED ALWAYS AS \(\(?parent \* 2\)?\) STORED,$/m)
    expect([...node.matchAll(/CONSTRAINT (\S+|".*?") [A-Z]/g)].map(([, name]) => name)).toEqual([
      '"Node_pkey"',
      '"Node_code_key"',
      '"a check"',
      '"Node_parent_fkey"',
      'follows',
    ])
    expect(node).toContain(`COMMENT ON TABLE public."Node" IS 'It''s a tree';`)
    expect(node).toContain('FORCE ROW LEVEL SECURITY')
    expect(scripts.visits).not.toContain('FORCE')
    expect(scripts.staff).toContain('WITH (security_barrier=true, check_option=cascaded)')
    expect(scripts.events).toMatch(/^PARTITION BY RANGE \(at\);$/m)
  })
})
