// Reads the structure of a MySQL server from its information schema, one query for each kind of object.

import { MYSQL } from '../../shared/engines/sql-dialect'
import type { Row } from '../../shared/results/query-result'
import type { IntrospectOpts, SchemaInfo } from '../../shared/schema/schema-info'
import type { MysqlSession } from './session'

type Indexes = NonNullable<SchemaInfo['indexes']>

export async function introspectMysql(
  session: MysqlSession,
  { objects = true, columns = true, columnSchemas, tables }: IntrospectOpts = {},
): Promise<SchemaInfo> {
  // Fills in a query's marks and maps its rows. Schemas take the first parameters and tables
  // follow, so with two schemas and one table the schemas are $1 and $2 and the table is $3.
  // Without a list of tables the condition becomes TRUE and no further parameter is sent.
  const read = async <Item>(
    sql: string,
    toItem: (row: Row) => Item,
    schemas = SYSTEM_SCHEMAS,
  ): Promise<Item[]> => {
    const isNamed = (column: string) =>
      tables ? `${column} IN (${listOf(tables, schemas.length)})` : 'TRUE'
    // The callbacks put their text in unchanged, while a plain replacement string could give its
    // dollar signs a meaning. A query that names $schemas twice gets the same numbers both times
    // and so shares the parameters.
    const filtered = sql
      .replaceAll('$schemas', () => listOf(schemas))
      .replace(/\$named\(([\w.]+)\)/g, (_, column: string) => isNamed(column))
    return (await session.run(filtered, [...schemas, ...(tables ?? [])])).rows.map(toItem)
  }

  const allSchemas = await read(
    `SELECT schema_name FROM information_schema.schemata
     WHERE schema_name NOT IN ($schemas) ORDER BY schema_name`,
    ([name]) => name as string,
  )
  // Starting from the schemas that the server listed drops names that do not exist as well as
  // system schemas, even when the caller asks for them.
  const wanted = columnSchemas
    ? allSchemas.filter((name) => columnSchemas.includes(name))
    : allSchemas
  // An empty list would produce IN (), which is a syntax error, so with no schema wanted the
  // server is not asked at all.
  const readWanted = async <Item>(sql: string, toItem: (row: Row) => Item): Promise<Item[]> =>
    wanted.length > 0 ? read(sql, toItem, wanted) : []

  // Read before the columns, because toColumn needs the key positions taken from these rows. The
  // same rows later become the indexes, so with columns switched off there are no indexes either.
  const indexParts = columns ? await readWanted(INDEX_PARTS, (row) => row) : []
  // The JSON text keeps the three names apart whatever characters they contain. For PRIMARY KEY
  // (line, order_id) it gives line position 1 and order_id position 2, even if order_id stands
  // first in the table.
  const keyPositions = new Map(
    indexParts
      .filter(([, , index]) => index === 'PRIMARY')
      .map(([schema, table, , , position, column]) => [
        JSON.stringify([schema, table, column]),
        Number(position),
      ]),
  )
  return {
    schemas: objects ? allSchemas.map((name) => ({ name })) : [],
    tables: objects ? await read(TABLES, toTable) : [],
    columns: columns ? await readWanted(COLUMNS, (row) => toColumn(row, keyPositions)) : [],
    foreignKeys: columns ? await readWanted(FOREIGN_KEYS, toForeignKey) : [],
    indexes: toIndexes(indexParts),
    triggers: objects || columns ? await readWanted(TRIGGERS, toTrigger) : [],
    routines: [],
    sequences: [],
    types: [],
    extensions: [],
  }
}

const SYSTEM_SCHEMAS = ['information_schema', 'mysql', 'performance_schema', 'sys']

/**
 * Numbers start behind the parameters that come before: three values with before = 2 give "$3, $4,
 * $5".
 */
function listOf(values: readonly unknown[], before = 0): string {
  return values.map((_, index) => `$${before + index + 1}`).join(', ')
}

/**
 * The join has to be a LEFT JOIN: a view has no engine, and an inner join would drop it from the
 * list.
 */
const TABLES = `
  SELECT table_schema, table_name, table_type, table_rows, transactions
  FROM information_schema.tables LEFT JOIN information_schema.engines USING (engine)
  WHERE table_schema NOT IN ($schemas) AND $named(table_name)
  ORDER BY table_schema, table_name`

function toTable([schema, name, type, estimate, transactions]: Row): SchemaInfo['tables'][number] {
  // A view has null for its estimate, which must not turn into 0. Only an engine that plainly says
  // NO to transactions sets savesAtOnce; null, as for a view, leaves the property out.
  return {
    schema: schema as string,
    name: name as string,
    kind: /^view$/i.test(type as string) ? 'view' : 'table',
    rowCountEstimate: estimate === null ? null : Number(estimate),
    ...(transactions === 'NO' && { savesAtOnce: true }),
  }
}

/**
 * The joined list holds tables where SELECT was granted on single columns. Only for these does the
 * last field carry the column's privileges; elsewhere it is NULL, and toColumn then says nothing
 * about isReadable.
 */
const COLUMNS = `
  SELECT table_schema, table_name, column_name, column_type, ordinal_position, column_key,
    is_nullable, column_default, extra,
    CASE WHEN partly.table_name IS NOT NULL THEN privileges END
  FROM information_schema.columns LEFT JOIN (
    SELECT DISTINCT table_schema, table_name FROM information_schema.column_privileges
    WHERE privilege_type = 'SELECT'
  ) partly USING (table_schema, table_name)
  WHERE table_schema IN ($schemas) AND $named(table_name)
  ORDER BY table_schema, table_name, ordinal_position`

function toColumn(
  row: Row,
  keyPositions: ReadonlyMap<string, number>,
): SchemaInfo['columns'][number] {
  // The names follow the order of the SELECT list in COLUMNS, so both must change together. The
  // cast hides that the default and the last field can be null.
  const [schema, table, name, dataType, ordinal, key, nullable, ...more] = row as string[]
  const [expression, extra, rightsOnSome] = more
  const isNullable = /^yes$/i.test(nullable!)
  // MariaDB writes out the default that every nullable column has.
  const defaultExpr = isNullable && expression === 'NULL' ? null : expression!
  const isNumbered = /auto_increment/i.test(extra!)
  // MySQL also writes DEFAULT_GENERATED, for a default that is an expression. Such a column is not
  // generated.
  const isGenerated = /\b(virtual|stored|persistent) generated\b/i.test(extra!)
  const keyPosition = keyPositions.get(JSON.stringify([schema, table, name]))
  // hasDefault means that an insert may leave the column out. A generated column therefore counts
  // although its defaultExpr is null, and so does a numbered one.
  return {
    schema: schema!,
    table: table!,
    name: name!,
    dataType: dataType!,
    ordinal: Number(ordinal),
    isPrimaryKey: /^pri$/i.test(key!),
    ...(keyPosition !== undefined && { keyPosition }),
    isNullable,
    hasDefault: defaultExpr !== null || isNumbered || isGenerated,
    defaultExpr,
    identity: isNumbered ? 'by default' : null,
    ...(isGenerated && { isGenerated }),
    ...(/\binvisible\b/i.test(extra!) && { isLeftOut: true }),
    ...(rightsOnSome && { isReadable: /\bselect\b/i.test(rightsOnSome) }),
  }
}

// MariaDB opens every table of every schema for a view that it cannot narrow by itself, as in a join.
const FOREIGN_KEYS = `
  SELECT k.table_schema, k.table_name, k.column_name, k.referenced_table_schema,
    k.referenced_table_name, k.referenced_column_name, k.constraint_name, r.update_rule, r.delete_rule
  FROM information_schema.key_column_usage k
  JOIN (
    SELECT DISTINCT constraint_schema, constraint_name, table_name, update_rule, delete_rule
    FROM information_schema.referential_constraints
    WHERE constraint_schema IN ($schemas) AND $named(table_name)
  ) r
    ON r.constraint_schema = k.constraint_schema AND r.constraint_name = k.constraint_name
      AND r.table_name = k.table_name
  WHERE k.referenced_table_name IS NOT NULL AND k.table_schema IN ($schemas)
    AND $named(k.table_name)
  ORDER BY k.table_schema, k.table_name, k.constraint_name, k.ordinal_position`

/**
 * A foreign key over two columns arrives as two rows and stays two entries, which share the
 * constraint name and stand in key order.
 */
function toForeignKey(row: Row): SchemaInfo['foreignKeys'][number] {
  const [schema, table, column, refSchema, refTable, refColumn, constraint, onUpdate, onDelete] =
    row as string[]
  return {
    schema: schema!,
    table: table!,
    column: column!,
    refSchema: refSchema!,
    refTable: refTable!,
    refColumn: refColumn!,
    constraint: constraint!,
    onUpdate: toKeyAction(onUpdate!),
    onDelete: toKeyAction(onDelete!),
  }
}

/**
 * A rule outside the list, NO ACTION itself included, comes out as NO ACTION.
 */
function toKeyAction(rule: string) {
  const actions = ['RESTRICT', 'CASCADE', 'SET NULL', 'SET DEFAULT'] as const
  return actions.find((action) => action === rule.toUpperCase()) ?? 'NO ACTION'
}

/**
 * The order by seq_in_index matters: toIndexes appends the parts as they come and does not sort
 * them.
 */
const INDEX_PARTS = `
  SELECT table_schema, table_name, index_name, non_unique, seq_in_index, column_name, sub_part
  FROM information_schema.statistics
  WHERE table_schema IN ($schemas) AND $named(table_name)
  ORDER BY table_schema, table_name, index_name, seq_in_index`

/** Joins the rows of the server, one for each part of a key, into indexes. */
function toIndexes(parts: readonly Row[]): Indexes {
  // A Map keeps the order of insertion, so the indexes come out as the server sorted them. The
  // first part supplies what is the same for the whole index.
  const indexes = new Map<string, { first: Row; keys: string[] }>()
  for (const part of parts) {
    const [schema, table, name, , , column, prefixLength] = part
    const id = JSON.stringify([schema, table, name])
    const index = indexes.get(id) ?? { first: part, keys: [] }
    indexes.set(id, index)
    // A part without a column name is an expression, for which only a mark is shown. A prefix
    // length follows the name, as in `note`(10).
    const key = column === null ? '<expr>' : MYSQL.quoteIdent(column as string)
    index.keys.push(prefixLength === null ? key : `${key}(${String(prefixLength)})`)
  }
  return [...indexes.values()].map(({ first, keys }) => {
    const [schema, table, name, nonUnique] = first as string[]
    const unique = Number(nonUnique) === 0
    const target = `${MYSQL.quoteIdent(name!)} ON ${MYSQL.quoteIdent(table!)}`
    return {
      schema: schema!,
      table: table!,
      name: name!,
      definition: `CREATE ${unique ? 'UNIQUE ' : ''}INDEX ${target} (${keys.join(', ')})`,
      unique,
      primary: name === 'PRIMARY',
    }
  })
}

const TRIGGERS = `
  SELECT trigger_schema, event_object_table, trigger_name
  FROM information_schema.triggers
  WHERE trigger_schema IN ($schemas) AND $named(event_object_table)
  ORDER BY trigger_schema, event_object_table, trigger_name`

function toTrigger([schema, table, name]: Row): NonNullable<SchemaInfo['triggers']>[number] {
  return { schema: schema as string, table: table as string, name: name as string }
}
