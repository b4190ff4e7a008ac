// The script that makes a PostgreSQL table again as it is after DROP TABLE: with what goes along with it
// (the sequences of serial columns, constraints, indexes), in an order in which it runs.

import { POSTGRES_DIALECT } from '../../../shared/engines/sql-dialect'
import type { Row } from '../../../shared/results/query-result'
import { COLUMN_EXTRAS } from './postgres-column-extras'
import {
  COLUMN_TYPE,
  IS_OWN_CONSTRAINT,
  IS_SPECIAL_NOT_NULL,
  OWNED_SEQUENCES,
} from './postgres-table-parts'
import {
  ALTERATIONS,
  INDEX_DEFINITION,
  IS_INHERITED_COLUMN,
  IS_INHERITED_CONSTRAINT,
  TABLE_TAIL,
} from './postgres-table-traits'
import { catalogText, runForScript } from '../../base/run-catalog-query'
import { finished, ident, qualified } from './script-names'

/**
 * The name is sent as one quoted, qualified text, which the query casts to regclass. The server
 * thus finds the relation itself, and a name that matches nothing is an error there.
 */
export async function loadPostgresTableScript(schema: string, name: string): Promise<string> {
  return composeCreateTable(
    schema,
    name,
    await runForScript(DEFINITION, [POSTGRES_DIALECT.qualify(schema, name)]),
  )
}

/**
 * Only arranges rows that were already read, so it can be called without a database. It expects
 * them in the shape and order that DEFINITION gives.
 */
export function composeCreateTable(schema: string, name: string, rows: readonly Row[]): string {
  const table = qualified(schema, name)
  // Picks the rows of one kind and drops their first two cells, kind and position. The position
  // has done its work by then: the query sorts by it, and filter keeps that order.
  const parts = (kind: string) =>
    rows.filter((row) => row[0] === kind).map(([, , ...cells]) => cells.map(catalogText))
  // Serves two kinds of row, since foreign keys are written apart from the rest. Within a kind the
  // query ranks by the letters 'npucx', so a primary key (p) comes before a unique constraint (u)
  // and that before a check (c), with names breaking ties.
  const constraints = (kind: string) =>
    parts(kind).map(
      ([constraint = '', definition]) =>
        `ALTER TABLE ${table}\n  ADD CONSTRAINT ${ident(constraint)} ${definition};`,
    )

  // `before` is the word between CREATE and TABLE, with its trailing space, and `after` is what
  // follows the closing parenthesis.
  const [before = '', after = ''] = parts('table')[0] ?? []
  const columns = parts('column').map(
    ([column = '', type, extras]) => `  ${ident(column)} ${type}${extras && ` ${extras}`}`,
  )
  // Sequences come first because column defaults may call nextval on them. They can be tied to
  // their columns only once the table exists, so each sequence row is used twice. OWNED BY
  // restores the link that makes a sequence go away with its column.
  return [
    ...parts('sequence').map(([create]) => `${create};`),
    `CREATE ${before}TABLE ${table} (\n${columns.join(',\n')}\n)${after && `\n${after}`};`,
    ...parts('sequence').map(
      ([, sequence, column = '']) =>
        `ALTER SEQUENCE ${sequence}\n  OWNED BY ${table}.${ident(column)};`,
    ),
    ...constraints('constraint'),
    ...parts('index').map(([definition = '']) => finished(definition)),
    ...parts('change').map(([change]) => `ALTER TABLE ${table} ${change};`),
    // Last, since a key may lead to another column of the same table.
    ...constraints('foreign key'),
  ].join('\n\n')
}

// Rows of kind, position and up to three texts.
const DEFINITION = `\
SELECT 'table' AS kind, 0 AS ord,
       CASE WHEN c.relkind = 'f' THEN 'FOREIGN ' WHEN c.relpersistence = 'u' THEN 'UNLOGGED ' END AS c1,
       ${TABLE_TAIL} AS c2,
       NULL AS c3
  FROM pg_class c
 WHERE c.oid = $1::regclass
UNION ALL
SELECT 'column', a.attnum, a.attname,
       ${COLUMN_TYPE},
       ${COLUMN_EXTRAS}
  FROM pg_attribute a
 WHERE a.attrelid = $1::regclass AND a.attnum > 0 AND NOT a.attisdropped
   AND NOT ${IS_INHERITED_COLUMN}
UNION ALL
SELECT 'change', changes.*, NULL, NULL
  FROM (SELECT ${ALTERATIONS}) changes
UNION ALL
SELECT 'sequence', ${OWNED_SEQUENCES}
UNION ALL
SELECT CASE k.contype WHEN 'f' THEN 'foreign key' ELSE 'constraint' END,
       row_number() OVER (ORDER BY position(k.contype::text IN 'npucx'), k.conname), k.conname,
       pg_get_constraintdef(k.oid), NULL
  FROM pg_constraint k
 WHERE k.conrelid = $1::regclass AND (${IS_OWN_CONSTRAINT} OR ${IS_SPECIAL_NOT_NULL})
   AND NOT ${IS_INHERITED_CONSTRAINT}
UNION ALL
SELECT 'index', row_number() OVER (ORDER BY c.relname), ${INDEX_DEFINITION}, NULL, NULL
  FROM pg_index i
  JOIN pg_class c ON c.oid = i.indexrelid
 WHERE i.indrelid = $1::regclass
   AND NOT EXISTS (SELECT FROM pg_constraint k
     WHERE k.conindid = i.indexrelid AND k.contype IN ('p', 'u', 'x'))
 ORDER BY kind, ord`
