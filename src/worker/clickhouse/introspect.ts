// Reads the structure of a ClickHouse server from its system tables.

import { CLICKHOUSE } from '../../shared/engines/sql-dialect'
import { errorInfoOf } from '../../shared/errors/error-info'
import type { Row } from '../../shared/results/query-result'
import type { IntrospectOpts, SchemaInfo } from '../../shared/schema/schema-info'
import { storedSize } from '../stored-size'

/**
 * Cells come by position, so the destructuring in the functions below has to follow the order of
 * each SELECT list.
 */
type Read = (sql: string, params: unknown[]) => Promise<Row[]>

/**
 * Reads the databases first, because the column and index queries take their names as a parameter.
 * `columnSchemas` narrows those two queries only; the tables of all databases outside
 * SYSTEM_DATABASES are still listed.
 */
export async function introspectClickhouse(
  read: Read,
  { objects = true, columns = true, columnSchemas }: IntrospectOpts = {},
): Promise<SchemaInfo> {
  const databases = (await read(DATABASES, [SYSTEM_DATABASES])).map(([name]) => String(name))
  // Names that the server doesn't know drop out here. An empty list leaves nothing wanted, while
  // undefined means every database.
  const wanted = columnSchemas
    ? databases.filter((name) => columnSchemas.includes(name))
    : databases
  // The whole list of names is bound to $1. With no database wanted, nothing is asked and the
  // answer is empty.
  const readWanted = (sql: string) =>
    columns && wanted.length > 0 ? read(sql, [wanted]) : Promise.resolve([])
  const [columnRows, indexRows, partlyReadable] = await Promise.all([
    readWanted(COLUMNS),
    readWanted(INDEXES).catch((error: unknown) => {
      // Not every account may read the indexes, and without them there is still a table to show.
      if (errorInfoOf(error)?.code !== ACCESS_DENIED) throw error
      return []
    }),
    columns ? partlyReadableTables(read) : new Set<string>(),
  ])
  return {
    schemas: objects ? databases.map((name) => ({ name })) : [],
    tables: objects ? (await read(TABLES, [SYSTEM_DATABASES])).map(toTable) : [],
    columns: columnRows.map((row) => {
      const column = toColumn(row)
      // The key has to match what SHOW GRANTS yields below: database and table joined by a dot,
      // without backticks.
      const isPartly = partlyReadable.has(`${column.schema}.${column.table}`)
      return isPartly ? { ...column, isReadable: true } : column
    }),
    indexes: indexRows.map(toIndex),
    foreignKeys: [],
    triggers: [],
    routines: [],
    sequences: [],
    types: [],
    extensions: [],
  }
}

const ACCESS_DENIED = '497'

/** The server lists only the columns that the account may read, and refuses SELECT * for the others. */
async function partlyReadableTables(read: Read): Promise<ReadonlySet<string>> {
  // FINAL includes what the account's roles grant. Older servers do not know it.
  const grants = await read('SHOW GRANTS FINAL', [])
    .catch(() => read('SHOW GRANTS', []))
    .catch(() => [])
  const tables = grants.flatMap(([grant]) => {
    // Only a grant with a column list matches: `GRANT SELECT(id, name) ON shop.orders TO anna`
    // gives `shop.orders`, while `GRANT SELECT ON shop.orders TO anna` gives nothing.
    const [, table] = /\bSELECT\(.*\) ON (\S+) TO /.exec(String(grant)) ?? []
    return table === undefined ? [] : [table.replaceAll('`', '')]
  })
  return new Set(tables)
}

/**
 * Names are compared with their case, so both spellings of the information schema are needed.
 */
const SYSTEM_DATABASES = ['system', 'INFORMATION_SCHEMA', 'information_schema']

const DATABASES = 'SELECT name FROM system.databases WHERE name NOT IN $1 ORDER BY name'

const TABLES = `SELECT database, name, engine, total_rows, total_bytes, sorting_key, partition_key,
  primary_key, create_table_query, toUInt32(splitByChar('.', version())[1])
FROM system.tables WHERE database NOT IN $1 AND NOT is_temporary ORDER BY database, name`

function toTable(row: Row): SchemaInfo['tables'][number] {
  const [schema, name, engine, totalRows, totalBytes, sortingKey, partitionKey, ...more] = row
  const [primaryKey, createSql, version] = more
  // A MergeTree table names the place of each row, which identifies it, unless the server is too old.
  const hasPlaces = /MergeTree$/.test(String(engine)) && Number(version) >= 23
  // An empty value drops its entry further down. That is how a primary key equal to the sorting
  // key disappears instead of being shown twice.
  const details = [
    ['Engine', engine],
    ['Sorting key', sortingKey],
    ['Partition key', partitionKey],
    ['Primary key', primaryKey === sortingKey ? '' : primaryKey],
    ['TTL', timeToLive(String(createSql))],
    ['Size on disk', isNothing(totalBytes) ? '' : storedSize(Number(totalBytes))],
  ]
  // `sortingKey` is present exactly when rows have places, even as an empty string for a table
  // without a key. Its absence therefore means something else than its emptiness.
  return {
    schema: String(schema),
    name: String(name),
    kind: kindOf[String(engine)] ?? 'table',
    rowCountEstimate: isNothing(totalRows) ? null : Number(totalRows),
    ...(hasPlaces && { sortingKey: String(sortingKey ?? '') }),
    details: details
      .filter(([, value]) => !isNothing(value))
      .map(([label, value]) => ({ label: String(label), value: String(value) })),
  }
}

const kindOf: Record<string, 'view' | 'matview'> = {
  MaterializedView: 'matview',
  View: 'view',
  LiveView: 'view',
  WindowView: 'view',
}

/**
 * Zero is a value here: an empty table keeps its estimate of 0 rows, and only a missing count
 * becomes null.
 */
function isNothing(value: unknown): boolean {
  return value === null || value === undefined || value === ''
}

/** Returns the table's own TTL, which stands behind the engine. Those of columns come before it. */
function timeToLive(createSql: string): string | undefined {
  // For `ENGINE = MergeTree ORDER BY id TTL day + toIntervalDay(30) SETTINGS index_granularity =
  // 8192`, the result is `day + toIntervalDay(30)`. Without a TTL the joined text is empty, and
  // the function returns undefined.
  const engine = /\bENGINE\s*=[\s\S]*/.exec(createSql)?.[0] ?? createSql
  const [, ...afterTtl] = engine.split(/\sTTL\s/)
  return (
    afterTtl
      .join(' TTL ')
      .split(/\s(?:SETTINGS|COMMENT)\b/, 1)[0]!
      .trim() || undefined
  )
}

/**
 * The join gives each column the primary key of its table as text, from which toColumn works out
 * the place.
 */
const COLUMNS = `SELECT database, table, name, type, position, is_in_primary_key, default_kind,
  default_expression, primary_key
FROM system.columns
LEFT JOIN (SELECT database, name AS table, primary_key FROM system.tables WHERE database IN $1) AS t
  USING (database, table)
WHERE database IN $1 ORDER BY database, table, position`

function toColumn(row: Row): SchemaInfo['columns'][number] {
  const [schema, table, name, type, position, inKey, defaultKind, expression, key] = row.map(String)
  const isComputed = /^(MATERIALIZED|ALIAS)$/.test(defaultKind!)
  // An expression in the key is no column, and its columns come last.
  const parts = key!.split(', ')
  // With the key `day, id`, the column id is found at index 1 and gets position 2. A column that
  // isn't found gives -1, thus 0, and `keyPosition` is left out.
  const keyPosition = 1 + parts.findIndex((part) => part === name || part === `\`${name}\``)
  // `isNullable` looks at the outermost type: `LowCardinality(Nullable(String))` counts,
  // `Array(Nullable(String))` doesn't. An EPHEMERAL column is left out without being generated.
  return {
    schema: schema!,
    table: table!,
    name: name!,
    dataType: type!,
    ordinal: Number(position),
    isPrimaryKey: Number(inKey) === 1,
    ...(keyPosition > 0 && { keyPosition }),
    isNullable: /^(LowCardinality\()?Nullable\(/.test(type!),
    hasDefault: defaultKind !== '',
    defaultExpr: (defaultKind && expression) || null,
    identity: null,
    ...(isComputed && { isGenerated: true }),
    ...((isComputed || defaultKind === 'EPHEMERAL') && { isLeftOut: true }),
  }
}

const INDEXES = `SELECT database, table, name, type, expr, granularity
FROM system.data_skipping_indices WHERE database IN $1 ORDER BY database, table, name`

/**
 * Skipping indexes only help to pass over data and enforce nothing, hence neither unique nor
 * primary.
 */
function toIndex(row: Row): NonNullable<SchemaInfo['indexes']>[number] {
  const [schema, table, name, type, expression, granularity] = row.map(String)
  const target = `${CLICKHOUSE.quoteIdent(name!)} ${expression}`
  return {
    schema: schema!,
    table: table!,
    name: name!,
    definition: `INDEX ${target} TYPE ${type} GRANULARITY ${granularity}`,
    unique: false,
    primary: false,
  }
}
