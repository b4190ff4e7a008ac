// The script that makes a PostgreSQL table again as it is after DROP TABLE: with what goes along with it
// (the sequences of serial columns, constraints, indexes), in an order in which it runs.

import { POSTGRES_DIALECT } from '../../shared/engines/sql-dialect'
import type { Row } from '../../shared/results/query-result'
import { COLUMN_EXTRAS } from './postgres-column-extras'
import { cellText, run } from './run-catalog-query'
import { finished, ident, qualified } from './script-names'

/**
 * The qualified name goes in as a parameter that the server casts to regclass, so a table that
 * does not exist fails the query instead of giving an empty script.
 */
export async function loadPostgresTableScript(schema: string, name: string): Promise<string> {
  return composeCreateTable(
    schema,
    name,
    await run(DEFINITION, [POSTGRES_DIALECT.qualify(schema, name)]),
  )
}

/**
 * Needs nothing but the rows, so it runs without a connection. Kinds may come in any order, but
 * the rows within a kind must already be sorted, which the query does by its ord column.
 */
export function composeCreateTable(schema: string, name: string, rows: readonly Row[]): string {
  const table = qualified(schema, name)
  // Drops the kind and the position, so the callers destructure from the first of the three texts.
  const parts = (kind: string) =>
    rows.filter((row) => row[0] === kind).map(([, , ...cells]) => cells.map(cellText))
  // The query leaves out indexes that belong to a primary key, unique or exclusion constraint,
  // because these statements create them along the way.
  const constraints = (kind: string) =>
    parts(kind).map(
      ([constraint = '', definition]) =>
        `ALTER TABLE ${table}\n  ADD CONSTRAINT ${ident(constraint)} ${definition};`,
    )

  // The first text brings its own space, so 'UNLOGGED ' gives CREATE UNLOGGED TABLE. The second
  // follows the closing parenthesis on a new line, such as PARTITION BY RANGE (day).
  const [before = '', after = ''] = parts('table')[0] ?? []
  // The space before the extras is written only if there are some, so a bare column ends with its
  // type.
  const columns = parts('column').map(
    ([column = '', type, extras]) => `  ${ident(column)} ${type}${extras && ` ${extras}`}`,
  )
  // Sequences come first, since a column default may call nextval on them. They can be tied to
  // their columns only once the table exists. Indexes precede the foreign keys, as a key may refer
  // to columns that only a unique index covers.
  return [
    ...parts('sequence').map(([create]) => `${create};`),
    `CREATE ${before}TABLE ${table} (\n${columns.join(',\n')}\n)${after && `\n${after}`};`,
    ...parts('sequence').map(
      ([, sequence, column = '']) =>
        `ALTER SEQUENCE ${sequence}\n  OWNED BY ${table}.${ident(column)};`,
    ),
    ...constraints('constraint'),
    ...parts('index').map(([definition = '']) => finished(definition)),
    // Last, since a key may lead to another column of the same table.
    ...constraints('foreign key'),
  ].join('\n\n')
}

/**
 * The argument is pasted in as SQL, so pass only column expressions, never input. An option
 * table_name with the value logs gives OPTIONS (table_name 'logs'). Without options string_agg
 * returns NULL, which makes the whole text NULL, and concat_ws then skips it.
 */
const OPTIONS = (list: string) => `\
(SELECT 'OPTIONS (' || string_agg(quote_ident(option_name) || ' ' || quote_literal(option_value), ', ')
      || ')' FROM pg_options_to_table(${list}))`

// Rows of kind, position and up to three texts. The server also keeps triggers, NOT NULL and the copies of
// a foreign key for each partition among the constraints.
const DEFINITION = `\
SELECT 'table' AS kind, 0 AS ord,
       CASE WHEN c.relkind = 'f' THEN 'FOREIGN ' WHEN c.relpersistence = 'u' THEN 'UNLOGGED ' END AS c1,
       CASE c.relkind
         WHEN 'p' THEN 'PARTITION BY ' || pg_get_partkeydef(c.oid)
         WHEN 'f' THEN (
           SELECT concat_ws(' ', 'SERVER ' || quote_ident(s.srvname), ${OPTIONS('f.ftoptions')})
             FROM pg_foreign_table f JOIN pg_foreign_server s ON s.oid = f.ftserver
            WHERE f.ftrelid = c.oid)
       END AS c2,
       NULL AS c3
  FROM pg_class c
 WHERE c.oid = $1::regclass
UNION ALL
SELECT 'column', a.attnum, a.attname,
       concat_ws(' ', format_type(a.atttypid, a.atttypmod), ${OPTIONS('a.attfdwoptions')}),
       ${COLUMN_EXTRAS}
  FROM pg_attribute a
 WHERE a.attrelid = $1::regclass AND a.attnum > 0 AND NOT a.attisdropped
UNION ALL
SELECT 'sequence', a.attnum,
       format('CREATE SEQUENCE IF NOT EXISTS %I.%I AS %s', n.nspname, c.relname,
         format_type(s.seqtypid, NULL))
         || CASE WHEN s.seqincrement <> 1 THEN ' INCREMENT BY ' || s.seqincrement ELSE '' END
         || CASE WHEN s.seqstart <> 1 THEN ' START WITH ' || s.seqstart ELSE '' END,
       format('%I.%I', n.nspname, c.relname), a.attname
  FROM pg_depend o
  JOIN pg_class c ON c.oid = o.objid AND c.relkind = 'S'
  JOIN pg_namespace n ON n.oid = c.relnamespace
  JOIN pg_sequence s ON s.seqrelid = c.oid
  JOIN pg_attribute a ON a.attrelid = o.refobjid AND a.attnum = o.refobjsubid
 WHERE o.classid = 'pg_class'::regclass AND o.refclassid = 'pg_class'::regclass
   AND o.refobjid = $1::regclass AND o.deptype = 'a'
UNION ALL
SELECT CASE k.contype WHEN 'f' THEN 'foreign key' ELSE 'constraint' END,
       row_number() OVER (ORDER BY position(k.contype::text IN 'pucx'), k.conname), k.conname,
       pg_get_constraintdef(k.oid), NULL
  FROM pg_constraint k
 WHERE k.conrelid = $1::regclass AND k.contype IN ('p', 'u', 'c', 'x', 'f')
   AND NOT EXISTS (SELECT FROM pg_constraint whole
     WHERE whole.oid = (to_jsonb(k) ->> 'conparentid')::oid AND whole.conrelid = k.conrelid)
UNION ALL
SELECT 'index', row_number() OVER (ORDER BY c.relname), pg_get_indexdef(i.indexrelid), NULL, NULL
  FROM pg_index i
  JOIN pg_class c ON c.oid = i.indexrelid
 WHERE i.indrelid = $1::regclass
   AND NOT EXISTS (SELECT FROM pg_constraint k
     WHERE k.conindid = i.indexrelid AND k.contype IN ('p', 'u', 'x'))
 ORDER BY kind, ord`
