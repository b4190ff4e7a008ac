// The full definition of a PostgreSQL table or view, as one reads it: constraints inside CREATE TABLE, and
// after it what belongs to it, down to its owner.

import { POSTGRES_DIALECT } from '../../../shared/engines/sql-dialect'
import type { Row } from '../../../shared/results/query-result'
import type { BuiltSql } from '../../store/tables/table-page-sql'
import { COLUMN_EXTRAS, COLUMN_VALUE } from './postgres-column-extras'
import { CONSTRAINT_FACTS, INDEX_FACTS } from './postgres-structure-facts'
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
  POLICY_DEFINITION,
  TABLE_TAIL,
} from './postgres-table-traits'
import { catalogText } from '../../base/run-catalog-query'
import { comment, finished, ident, qualified } from './script-names'

/**
 * Only builds the query, so the caller decides how to run it. The single parameter is the quoted,
 * qualified name that the SQL casts to regclass wherever it needs the relation.
 */
export function buildTableDdlSql(schema: string, table: string): BuiltSql {
  return { sql: DEFINITION, params: [POSTGRES_DIALECT.qualify(schema, table)] }
}

/** From the rows that the server answers to `buildTableDdlSql`. */
export function composeTableDdl(schema: string, table: string, rows: readonly Row[]): string {
  // Drops kind and position and returns the other cells as text. The query sorts by kind, position
  // and first text, so the parts of a kind come in the same order on each run and the script stays
  // comparable.
  const parts = (kind: string) =>
    rows.filter((row) => row[0] === kind).map(([, , ...cells]) => cells.map(catalogText))
  const [relation] = parts('rel')
  // Without its 'rel' row there is nothing to define, so the result is an SQL comment in place of
  // a script, and no error is thrown.
  if (!relation) return comment(`${schema}.${table} was not found`)
  // `kind` is the letter from pg_class.relkind: v for a view, m for a materialized view, f for a
  // foreign table. Other letters are handled as tables.
  const [kind = '', owner = '', persistence, rowSecurity] = relation
  const name = qualified(schema, table)
  // Tables have no 'viewdef' row. The nested defaults then give two empty strings instead of
  // failing on a missing row.
  const [[viewQuery = '', viewOptions = ''] = []] = parts('viewdef')
  const viewHead = `${name}${viewOptions && ` WITH (${viewOptions})`} AS\n`
  // Fits the kinds whose rows hold a name first and a whole statement second: indexes, triggers,
  // rules and statistics. The name serves only for sorting.
  const statements = (of: string) => parts(of).map(([, definition = '']) => finished(definition))

  function body(): string {
    if (kind === 'v') return `CREATE OR REPLACE VIEW ${viewHead}${finished(viewQuery)}`
    if (kind === 'm') {
      // WITH DATA has to stand inside the statement, so the last character, the semicolon that
      // ends the query, is cut off and written again after it.
      return `CREATE MATERIALIZED VIEW ${viewHead}${finished(viewQuery).slice(0, -1)}\nWITH DATA;`
    }
    // Inherited columns are left out because the relation gets them from its parent. In a child
    // table that adds `extra` to a parent with `id` and `note`, only `extra` is listed here.
    const columns = parts('col')
      .filter(([column = '']) => !isInherited('column', column))
      .map(([column = '', type, extras]) => `  ${ident(column)} ${type}${extras && ` ${extras}`}`)
    // Reads `rows` directly because the sort needs the position, which parts() throws away. The
    // rank is 0 for the special NOT NULL constraints, 1 for a primary key, 2 for unique, 3 for a
    // check, 4 for an exclusion and 5 for the rest; equal ranks are sorted by name.
    const constraints = rows
      .filter((row) => row[0] === 'con' || row[0] === 'notnull')
      .map(([, rank, constraint, definition]) => ({
        rank: Number(rank),
        name: catalogText(constraint),
        definition: catalogText(definition),
      }))
      .filter(({ name, definition }) => !isInherited('constraint', name) && !waits(definition))
      .sort((one, other) => one.rank - other.rank || one.name.localeCompare(other.name))
      .map((constraint) => `  CONSTRAINT ${ident(constraint.name)} ${constraint.definition}`)
    const foreign = kind === 'f' ? 'FOREIGN ' : ''
    const unlogged = persistence === 'u' ? 'UNLOGGED ' : ''
    const lines = [...columns, ...constraints].join(',\n')
    // The tail is what follows the column list, such as PARTITION BY. With no text the parenthesis
    // is closed directly by the semicolon.
    const [[tail = ''] = []] = parts('tail')
    return `CREATE ${foreign}${unlogged}TABLE ${name} (\n${lines}\n)${tail && `\n${tail}`};`
  }

  // Name and kind both have to match, since a column and a constraint of one table may share a
  // name. The `kind` inside the callback is the row's second cell and hides the relation's kind.
  function isInherited(what: 'column' | 'constraint', of: string): boolean {
    return parts('inherited').some(([name, kind]) => name === of && kind === what)
  }

  /**
   * Returns the constraints that are added later. CREATE TABLE would check those that are NOT VALID, and some
   * foreign keys need an index that does not exist yet.
   */
  function laterConstraints(): string[] {
    // Together with body() this places each constraint once: what waits() holds back there is
    // written here, and inherited ones appear in neither. Rows of kind 'key' are never read by
    // body(), so they are added without a test, whether NOT VALID or not.
    return [...parts('con'), ...parts('notnull')]
      .filter(([key = '', definition = '']) => waits(definition) && !isInherited('constraint', key))
      .concat(parts('key'))
      .map(([key = '', text]) => `ALTER TABLE ${name} ADD CONSTRAINT ${ident(key)} ${text};`)
  }

  function comments(): string[] {
    // COMMENT ON has to name the exact kind of relation, so foreign tables have their own entry
    // here, unlike in rights().
    const what = { v: 'VIEW', m: 'MATERIALIZED VIEW', f: 'FOREIGN TABLE' }[kind] ?? 'TABLE'
    const text = POSTGRES_DIALECT.quoteText
    return [
      ...parts('cmt').map(([note = '']) => `COMMENT ON ${what} ${name} IS ${text(note)};`),
      ...parts('col')
        .filter(([, , , note]) => note)
        .map(
          ([column = '', , , note = '']) =>
            `COMMENT ON COLUMN ${name}.${ident(column)} IS ${text(note)};`,
        ),
    ]
  }

  function rights(): string[] {
    // Foreign tables fall back to TABLE, as ALTER TABLE accepts them too.
    const what = { v: 'VIEW', m: 'MATERIALIZED VIEW' }[kind] ?? 'TABLE'
    return [
      ...(rowSecurity ? [`ALTER TABLE ${name} ENABLE ROW LEVEL SECURITY;`] : []),
      ...(rowSecurity === 'force' ? [`ALTER TABLE ${name} FORCE ROW LEVEL SECURITY;`] : []),
      ...(owner ? [`ALTER ${what} ${name} OWNER TO ${ident(owner)};`] : []),
    ]
  }

  // The order is the one in which the script can run. Sequences precede the table whose defaults
  // use them, and are tied to its columns after it. Indexes precede the later constraints, because
  // a 'key' needs its index. Triggers precede the changes, some of which disable a trigger by
  // name. The owner comes last, since altering a table takes ownership and the session may lose it
  // with that statement.
  const blocks = [
    parts('seq').map(([create]) => `${create};`),
    [body()],
    parts('seq').map(
      ([, sequence, column = '']) =>
        `ALTER SEQUENCE ${sequence} OWNED BY ${name}.${ident(column)};`,
    ),
    statements('idx'),
    laterConstraints(),
    statements('trg'),
    statements('rule'),
    statements('stat'),
    parts('change').map(([change]) => `ALTER TABLE ${name} ${change};`),
    parts('policy').map(
      ([policy = '', rest]) => `CREATE POLICY ${ident(policy)} ON ${name} ${rest};`,
    ),
    comments(),
    rights(),
  ]
  // Empty blocks are removed first, or they would leave extra blank lines. Statements of one block
  // stand on neighbouring lines, and a blank line separates the blocks.
  const written = blocks.filter((block) => block.length > 0).map((block) => block.join('\n'))
  return `${written.join('\n\n')}\n`
}

/**
 * Relies on PostgreSQL putting NOT VALID at the very end of a constraint's definition. body() and
 * laterConstraints() both ask this, in opposite senses, so a change here moves constraints from
 * one to the other.
 */
const waits = (definition: string) => definition.endsWith(' NOT VALID')

// Rows of kind, position and up to four texts, which make the definition; then, as JSON, what the structure
// view shows of a column, a constraint or an index. A foreign key that leads to a mere index of its own table
// is a 'key': it has to wait for that index. The index of a constraint is its 'conidx'.
const DEFINITION = `\
SELECT 'rel' AS kind, 0 AS ord, c.relkind::text AS a, pg_get_userbyid(c.relowner)::text AS b,
       c.relpersistence::text AS c,
       CASE WHEN c.relforcerowsecurity THEN 'force' WHEN c.relrowsecurity THEN 'on' ELSE '' END AS d,
       NULL::text AS facts
  FROM pg_class c
 WHERE c.oid = $1::regclass
UNION ALL
SELECT 'viewdef', 0, pg_get_viewdef(c.oid, true), array_to_string(c.reloptions, ', '), NULL, NULL, NULL
  FROM pg_class c
 WHERE c.oid = $1::regclass AND c.relkind IN ('v', 'm')
UNION ALL
SELECT 'tail', 0, ${TABLE_TAIL}, NULL, NULL, NULL, NULL
  FROM pg_class c
 WHERE c.oid = $1::regclass
UNION ALL
SELECT 'inherited', a.attnum, a.attname, 'column', NULL, NULL, NULL
  FROM pg_attribute a
 WHERE a.attrelid = $1::regclass AND a.attnum > 0 AND ${IS_INHERITED_COLUMN}
UNION ALL
SELECT 'inherited', 0, k.conname, 'constraint', NULL, NULL, NULL
  FROM pg_constraint k
 WHERE k.conrelid = $1::regclass AND ${IS_INHERITED_CONSTRAINT}
UNION ALL
SELECT 'notnull', 0, k.conname, pg_get_constraintdef(k.oid, true), NULL, NULL, NULL
  FROM pg_constraint k
 WHERE k.conrelid = $1::regclass AND ${IS_SPECIAL_NOT_NULL}
UNION ALL
SELECT 'change', changes.*, NULL, NULL, NULL, NULL
  FROM (SELECT ${ALTERATIONS}) changes
UNION ALL
SELECT 'change', 20000, format(CASE t.tgenabled WHEN 'D' THEN 'DISABLE TRIGGER %I'
         WHEN 'R' THEN 'ENABLE REPLICA TRIGGER %I' ELSE 'ENABLE ALWAYS TRIGGER %I' END, t.tgname),
       NULL, NULL, NULL, NULL
  FROM pg_trigger t
 WHERE t.tgrelid = $1::regclass AND NOT t.tgisinternal AND t.tgenabled <> 'O'
UNION ALL
SELECT 'rule', 0, r.rulename, pg_get_ruledef(r.oid, true), NULL, NULL, NULL
  FROM pg_rewrite r
 WHERE r.ev_class = $1::regclass AND r.rulename <> '_RETURN'
UNION ALL
SELECT 'stat', 0, s.stxname, pg_get_statisticsobjdef(s.oid), NULL, NULL, NULL
  FROM pg_statistic_ext s
 WHERE s.stxrelid = $1::regclass
UNION ALL
SELECT 'policy', 0, p.polname, ${POLICY_DEFINITION}, NULL, NULL, NULL
  FROM pg_policy p
 WHERE p.polrelid = $1::regclass
UNION ALL
SELECT 'col', a.attnum, a.attname, ${COLUMN_TYPE},
       ${COLUMN_EXTRAS},
       (SELECT description FROM pg_description
         WHERE objoid = a.attrelid AND classoid = 'pg_class'::regclass AND objsubid = a.attnum),
       json_build_object('type', format_type(a.atttypid, a.atttypmod), 'nullable', NOT a.attnotnull,
         'domainOf', (SELECT format_type(typbasetype, NULL) FROM pg_type
           WHERE oid = a.atttypid AND typtype = 'd'), 'value', ${COLUMN_VALUE})::text
  FROM pg_attribute a
 WHERE a.attrelid = $1::regclass AND a.attnum > 0 AND NOT a.attisdropped
UNION ALL
SELECT 'seq', owned.*, NULL, NULL
  FROM (SELECT ${OWNED_SEQUENCES}) owned
UNION ALL
SELECT CASE WHEN k.contype = 'f' AND k.confrelid = k.conrelid AND NOT EXISTS (
         SELECT FROM pg_constraint target
          WHERE target.conindid = k.conindid AND target.contype IN ('p', 'u')) THEN 'key' ELSE 'con' END,
       CASE k.contype WHEN 'p' THEN 1 WHEN 'u' THEN 2 WHEN 'c' THEN 3 WHEN 'x' THEN 4 ELSE 5 END,
       k.conname, pg_get_constraintdef(k.oid, true), k.contype::text, NULL, ${CONSTRAINT_FACTS}
  FROM pg_constraint k
 WHERE k.conrelid = $1::regclass AND ${IS_OWN_CONSTRAINT}
UNION ALL
SELECT CASE WHEN EXISTS (SELECT FROM pg_constraint k
         WHERE k.conindid = i.indexrelid AND k.contype IN ('p', 'u', 'x')) THEN 'conidx' ELSE 'idx' END,
       0, c.relname, ${INDEX_DEFINITION}, NULL, NULL, ${INDEX_FACTS}
  FROM pg_index i
  JOIN pg_class c ON c.oid = i.indexrelid
 WHERE i.indrelid = $1::regclass
UNION ALL
SELECT 'trg', 0, t.tgname, pg_get_triggerdef(t.oid, true), NULL, NULL, NULL
  FROM pg_trigger t
 WHERE t.tgrelid = $1::regclass AND NOT t.tgisinternal
UNION ALL
SELECT 'cmt', 0, description, NULL, NULL, NULL, NULL
  FROM pg_description
 WHERE objoid = $1::regclass AND classoid = 'pg_class'::regclass AND objsubid = 0
 ORDER BY kind, ord, a`
