// Reads the structure of a SQLite database. Attached and temporary databases are left out, and so is all
// that SQLite keeps for itself.

import type Database from 'better-sqlite3'
import { SQLITE } from '../../shared/engines/sql-dialect'
import type {
  IntrospectOpts,
  SchemaColumn,
  SchemaForeignKey,
  SchemaIndex,
  SchemaInfo,
  SchemaTable,
  SchemaTrigger,
} from '../../shared/schema/schema-info'
import { madeNames } from '../made-names'

/**
 * The queries below spell 'main' out as text, so a change of this name has to be made there too.
 */
const SCHEMA = 'main'

/**
 * Runs synchronously. The tables are read whatever the options say, because the indexes, foreign
 * keys and names of the triggers' tables are worked out from them. Indexes and triggers are
 * returned even when objects and columns are both off.
 */
export function introspectSqlite(
  database: Database.Database,
  { objects = true, columns = true, columnSchemas }: IntrospectOpts = {},
): SchemaInfo {
  const read = readerOf(database)
  // Prepared once and run for each table. Hidden value 1 marks a hidden column of a virtual table;
  // generated columns have 2 or 3 and stay in.
  const columnsOf = database.prepare(
    `SELECT name, type, "notnull" AS isRequired, dflt_value AS defaultExpr, pk, hidden
     FROM pragma_table_xinfo(?, 'main') WHERE hidden <> 1 ORDER BY cid`,
  )
  // Without a list of schemas the columns are wanted. A list that lacks 'main' turns off the
  // foreign keys along with them.
  const withColumns = columns && (columnSchemas?.includes(SCHEMA) ?? true)
  // The list of types drops the shadow tables in which virtual tables keep their data. LIKE takes
  // a bare underscore for any character, so without the escape a table named "sqlites" would
  // vanish too.
  const tables = read<TableRow>(
    `SELECT name, type, wr AS withoutRowid FROM pragma_table_list
     WHERE schema = 'main' AND type IN ('table', 'view', 'virtual') AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'
     ORDER BY name`,
  ).map((table) => ({ ...table, columns: readColumns(table) }))
  // SQLite ignores case in names, and a foreign key keeps its table's name as it was typed. The
  // map below compares exactly, so such a name goes through this function before it is looked up.
  const tableName = madeNames(tables.map(({ name }) => name))
  const tableOf = new Map(tables.map((table) => [table.name, table]))
  const realTables = tables.filter(({ type }) => type === 'table')
  return {
    schemas: objects ? [{ name: SCHEMA }] : [],
    tables: objects ? tables.map(toTable) : [],
    columns: withColumns ? tables.flatMap(toColumns) : [],
    foreignKeys: withColumns ? realTables.flatMap(readForeignKeys) : [],
    indexes: realTables.flatMap(readIndexes),
    triggers: read<Pick<SchemaTrigger, 'table' | 'name'> & { definition: string | null }>(
      `SELECT tbl_name AS "table", name, sql AS definition FROM sqlite_schema
       WHERE type = 'trigger' ORDER BY tbl_name, name`,
    ).map(({ definition, table, ...trigger }) => ({
      schema: SCHEMA,
      table: tableName(table),
      ...trigger,
      ...(definition !== null && { definition }),
    })),
    routines: [],
    sequences: [],
    types: [],
    extensions: [],
  }

  // A failure costs only the columns of this one table: it is still listed, with none.
  function readColumns({ name }: TableRow): ColumnRow[] {
    try {
      return columnsOf.all(name) as ColumnRow[]
    } catch {
      return [] // a view of a table that was dropped, or a virtual table whose module is missing
    }
  }

  function readForeignKeys({ name: table }: Table): SchemaForeignKey[] {
    // Gives one entry per column. A key over two columns becomes two entries that share a
    // constraint name, such as fk_orders_0, in the order of seq.
    return read<ForeignKeyRow>(
      `SELECT id, seq, "table" AS refTable, "from" AS "column", "to" AS refColumn,
         on_delete AS onDelete, on_update AS onUpdate
       FROM pragma_foreign_key_list(?, 'main') ORDER BY id, seq`,
      table,
    ).map(({ id, seq, column, refTable, refColumn, onDelete, onUpdate }) => ({
      schema: SCHEMA,
      table,
      column,
      refSchema: SCHEMA,
      refTable: tableName(refTable),
      refColumn: referencedColumn(tableOf.get(tableName(refTable)), refColumn, seq),
      constraint: `fk_${table}_${id}`,
      onDelete: keyAction(onDelete),
      onUpdate: keyAction(onUpdate),
    }))
  }

  /** Without a column the key means the primary key of the other table. */
  function referencedColumn(table: Table | undefined, typed: string | null, at: number): string {
    // Here seq counts from 0 and the key columns are sorted, so seq 1 finds the column whose pk is
    // 2. An unknown table or a shorter key gives an empty string.
    if (typed === null) return (table && keyColumns(table)[at]?.name) ?? ''
    return madeNames(table?.columns.map(({ name }) => name) ?? [])(typed)
  }

  // The left join keeps indexes without an entry in sqlite_schema, such as the primary key of a
  // WITHOUT ROWID table. An INTEGER PRIMARY KEY has no index, so nothing is listed for it.
  function readIndexes({ name: table }: Table): SchemaIndex[] {
    return read<IndexRow>(
      `SELECT i.name, i."unique" AS isUnique, i.origin, s.sql
       FROM pragma_index_list(?, 'main') i
       LEFT JOIN sqlite_schema s ON s.type = 'index' AND s.name = i.name
       ORDER BY i.name`,
      table,
    ).map(({ name, isUnique, origin, sql }) => ({
      schema: SCHEMA,
      table,
      name,
      definition: sql ?? automaticIndexSql(table, name, isUnique !== 0),
      unique: isUnique !== 0,
      primary: origin === 'pk',
    }))
  }

  // SQLite keeps no text for the index that it makes for a constraint.
  function automaticIndexSql(table: string, index: string, isUnique: boolean): string {
    // The columns come in index order, so UNIQUE (b, a) yields b before a.
    const indexed = read<{ name: string | null }>(
      `SELECT name FROM pragma_index_info(?, 'main') ORDER BY seqno`,
      index,
    ).map(({ name }) => (name === null ? '<expr>' : SQLITE.quoteIdent(name)))
    const [name, on] = [SQLITE.quoteIdent(index), SQLITE.quoteIdent(table)]
    return `CREATE ${isUnique ? 'UNIQUE ' : ''}INDEX ${name} ON ${on} (${indexed.join(', ')})`
  }
}

interface TableRow {
  readonly name: string
  readonly type: 'table' | 'view' | 'virtual'
  readonly withoutRowid: number
}

interface Table extends TableRow {
  readonly columns: ColumnRow[]
}

interface ColumnRow {
  readonly name: string
  readonly type: string
  readonly isRequired: number
  readonly defaultExpr: string | null
  /**
   * 0 for a column outside the key.
   */
  readonly pk: number // the place in the primary key, from 1
  readonly hidden: number // 2 and 3: generated
}

interface ForeignKeyRow {
  readonly id: number
  readonly seq: number
  readonly column: string
  /**
   * As typed in the constraint, so its case may differ from the table's own name.
   */
  readonly refTable: string
  readonly refColumn: string | null
  readonly onDelete: string
  readonly onUpdate: string
}

interface IndexRow {
  readonly name: string
  readonly isUnique: number
  /**
   * 'c' for CREATE INDEX, 'u' for a UNIQUE constraint, 'pk' for a primary key.
   */
  readonly origin: string
  readonly sql: string | null
}

/**
 * Found is asserted, not checked: the aliases in each query must match the fields of its row type.
 */
function readerOf(database: Database.Database) {
  return <Found>(sql: string, ...params: string[]) =>
    database.prepare(sql).all(...params) as Found[]
}

/**
 * The filter makes a new array, so the sort leaves the table's own column order alone. PRIMARY KEY
 * (b, a) gives b, then a, however the table declares them.
 */
function keyColumns({ columns }: Table): ColumnRow[] {
  return columns.filter(({ pk }) => pk > 0).sort((a, b) => a.pk - b.pk)
}

function hasRowid({ type, withoutRowid }: Table): boolean {
  return type === 'table' && withoutRowid === 0
}

function toTable(table: Table): SchemaTable {
  const rowid =
    hasRowid(table) && keyColumns(table).length === 0
      ? implicitRowidName(table.columns.map(({ name }) => name))
      : undefined
  return {
    schema: SCHEMA,
    name: table.name,
    kind: table.type === 'view' ? 'view' : 'table',
    rowCountEstimate: null,
    ...(rowid && { implicitRowid: rowid }),
  }
}

/** Returns a name for the row's number that no column has taken; undefined when all three are taken. */
function implicitRowidName(columnNames: readonly string[]): string | undefined {
  // Names are compared in lower case, as SQLite does: a column "RowID" takes the first name, and
  // _rowid_ is returned.
  const taken = new Set(columnNames.map((name) => name.toLowerCase()))
  return ['rowid', '_rowid_', 'oid'].find((name) => !taken.has(name))
}

function toColumns(table: Table): SchemaColumn[] {
  // A column in a key of several is never the row's number, even when its type is INTEGER.
  const hasSingleKey = keyColumns(table).length === 1
  // The type must be exactly INTEGER for that; INT PRIMARY KEY is an ordinary column. SQLite can
  // store NULL in such a key, so isNullable does not follow from pk.
  return table.columns.map(({ name, type, isRequired, defaultExpr, pk, hidden }, index) => {
    // Such a column is the row's number itself: SQLite fills it in.
    const isRowid =
      hasRowid(table) && hasSingleKey && pk > 0 && type.trim().toLowerCase() === 'integer'
    const isGenerated = hidden >= 2
    return {
      schema: SCHEMA,
      table: table.name,
      name,
      dataType: type.trim() || 'any',
      ordinal: index + 1,
      isPrimaryKey: pk > 0,
      ...(pk > 0 && { keyPosition: pk }),
      isNullable: isRequired === 0 && !isRowid,
      hasDefault: defaultExpr !== null || isRowid || isGenerated,
      defaultExpr,
      identity: isRowid ? 'by default' : null,
      ...(isGenerated && { isGenerated }),
    }
  })
}

function keyAction(action: string): NonNullable<SchemaForeignKey['onDelete']> {
  // Anything not listed, including NO ACTION itself, ends as 'NO ACTION'.
  const known = ['RESTRICT', 'CASCADE', 'SET NULL', 'SET DEFAULT'] as const
  return known.find((name) => name === action.toUpperCase()) ?? 'NO ACTION'
}
