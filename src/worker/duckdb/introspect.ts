// The structure of a DuckDB session: its own catalog, and beside it those that are attached.

import { DATA_FILE_KIND_LABEL, type DataFileKind } from '../../shared/data-files/data-file-kind'
import type { Row } from '../../shared/results/query-result'
import type { IntrospectOpts, SchemaInfo, SchemaTable } from '../../shared/schema/schema-info'
import { madeNames } from '../made-names'
import { storedSize } from '../stored-size'
import type { Misfit } from './misfit'
import { duckdbTypeName } from './type-name'

/** A view that was made from a file. */
export interface ViewSource {
  readonly view: string
  readonly path: string
  readonly kind: DataFileKind
  /**
   * When this is null the size is unknown: the table then gets no "File size" detail and is not
   * marked as a small file.
   */
  readonly bytes: number | null
  readonly sheet?: string | undefined
  readonly misfits?: readonly Misfit[] | undefined // of a CSV file, which later queries take into account
  readonly linesAbove?: number | undefined // the table of a CSV file, which the view leaves out
  /**
   * SourceViews compares `state` with the file's present state to decide whether to make the view
   * anew; `at` becomes `copiedAt` for SQLite tables.
   */
  readonly made: { readonly state: string; readonly at: Date } // from the file as it was then
}

interface Session {
  readonly mainCatalog: string
  readonly sources: readonly ViewSource[]
  /**
   * Cells are taken by position, so the order of columns in each SELECT below has to match the
   * destructuring that follows it.
   */
  readonly rows: (sql: string) => Promise<Row[]>
}

/**
 * The limit itself still counts as small. A table without a source file is compared as Infinity,
 * so it never does.
 */
const SMALL_FILE_BYTES = 50_000_000

/**
 * Spliced into the WHERE of several catalog functions, which all have a `schema_name`. Lower case
 * makes INFORMATION_SCHEMA match as well.
 */
const isUserSchema = `lower(schema_name) NOT IN ('information_schema', 'pg_catalog')`

/**
 * Tables are queried whatever the options say; `objects` only decides whether they are returned.
 * With `columns` false, the queries for columns, constraints and indexes are not run at all.
 */
export async function introspectDuckdb(
  { mainCatalog, sources, rows }: Session,
  { objects = true, columns = true, columnSchemas }: IntrospectOpts = {},
): Promise<SchemaInfo> {
  // Schemas of the main catalog keep their bare name, others get their catalog in front: `main` of
  // an attached `shop` becomes `shop.main`. Filters and lookup keys compare this very string, so
  // each result has to build it here.
  const schemaName = (catalog: unknown, schema: unknown) =>
    catalog === mainCatalog ? String(schema) : `${String(catalog)}.${String(schema)}`
  // Without `columnSchemas` all schemas are wanted; an empty list wants none. The names must have
  // the form that `schemaName` gives.
  const isWanted = ({ schema }: { schema: string }) => columnSchemas?.includes(schema) ?? true

  const tables = (
    await rows(
      `SELECT database_name, schema_name, table_name, 'table', estimated_size::double
       FROM duckdb_tables() WHERE NOT internal AND ${isUserSchema}
       UNION ALL
       SELECT database_name, schema_name, view_name, 'view', NULL
       FROM duckdb_views() WHERE NOT internal AND ${isUserSchema}
       ORDER BY 1, 2, 3`,
    )
  ).map(([catalog, schema, name, kind, size]) => {
    const table = { schema: schemaName(catalog, schema), name, kind } as SchemaTable
    // Views of files are looked for in the main catalog's `main` only. A table of the same name in
    // `shop.main` must not get the details of a file.
    const source =
      table.schema === 'main' ? sources.find(({ view }) => view === table.name) : undefined
    // The query casts the estimate to double so that it arrives as a number. Views have NULL there
    // and end up with null, not 0.
    const rowCountEstimate = typeof size === 'number' ? size : null
    return {
      ...table,
      rowCountEstimate,
      ...(source && { details: detailsOf(source) }),
      ...((source?.bytes ?? Infinity) <= SMALL_FILE_BYTES && { isSmallFile: true as const }),
      ...(source?.kind === 'sqlite' && { copiedAt: source.made.at.toISOString() }),
    }
  })
  // `main` is added even when nothing is in it, so an empty session still has a schema; the Set
  // drops it where a table has already brought it.
  const schemas = [...new Set([...tables.map(({ schema }) => schema), 'main'])].sort()

  return {
    schemas: objects ? schemas.map((name) => ({ name })) : [],
    tables: objects ? tables : [],
    ...(columns ? await readColumns() : { columns: [], foreignKeys: [], indexes: [] }),
    triggers: [],
    routines: [],
    sequences: [],
    types: [],
    extensions: [],
  }

  async function readColumns(): Promise<Pick<SchemaInfo, 'columns' | 'foreignKeys' | 'indexes'>> {
    const found = await rows(
      `SELECT database_name, schema_name, table_name, column_name, data_type, column_index,
         is_nullable::boolean, column_default
       FROM duckdb_columns() WHERE NOT internal AND ${isUserSchema}
       ORDER BY database_name, schema_name, table_name, column_index`,
    )
    // Each key is the JSON of schema, table and column, such as ["main","orders","id"]. JSON keeps
    // the parts apart even if a name contains a dot or a quote.
    const columnKey = madeNames(
      found.map(([catalog, schema, ...rest]) =>
        JSON.stringify([schemaName(catalog, schema), ...rest.slice(0, 2)]),
      ),
    )
    // Looks up a name as a constraint gives it and takes the result apart again: index 0 is the
    // schema, 1 the table, 2 the column.
    const madeColumn = (...typed: unknown[]) =>
      JSON.parse(columnKey(JSON.stringify(typed))) as unknown[]
    // Two unnests in one SELECT advance together, so a key over (b, a) gives b with 1 and a with
    // 2. That is the order within the key, not within the table.
    const keyPositions = new Map(
      (
        await rows(
          `SELECT database_name, schema_name, table_name, unnest(constraint_column_names),
             unnest(generate_series(1, len(constraint_column_names)))
           FROM duckdb_constraints() WHERE constraint_type = 'PRIMARY KEY'`,
        )
      ).map(([catalog, schema, table, column, position]) => [
        columnKey(JSON.stringify([schemaName(catalog, schema), table, column])),
        Number(position),
      ]),
    )
    // Here too the lists are unnested in step: (a, b) referring to (x, y) gives a with x and b
    // with y, not four pairs.
    const foreignKeys = await rows(
      `SELECT database_name, schema_name, table_name, unnest(constraint_column_names),
         referenced_table, unnest(referenced_column_names), constraint_name
       FROM duckdb_constraints() WHERE constraint_type = 'FOREIGN KEY'`,
    )
    const indexes = await rows(
      `SELECT database_name, schema_name, table_name, index_name, sql, is_unique
       FROM duckdb_indexes() WHERE ${isUserSchema}`,
    )
    return {
      columns: found
        .map(([catalog, schema, table, name, dataType, ordinal, isNullable, defaultExpr]) => {
          const column = { schema: schemaName(catalog, schema), table, name }
          // Looked up by the spelling in duckdb_columns(), which is why the map above passes its
          // keys through `columnKey` first.
          const keyPosition = keyPositions.get(JSON.stringify([column.schema, table, name]))
          return {
            ...column,
            dataType: duckdbTypeName(String(dataType)),
            ordinal,
            isPrimaryKey: keyPosition !== undefined,
            ...(keyPosition !== undefined && { keyPosition }),
            isNullable,
            hasDefault: defaultExpr !== null,
            defaultExpr,
            identity: null,
          } as SchemaInfo['columns'][number]
        })
        .filter(isWanted),
      foreignKeys: foreignKeys
        .map(([catalog, schema, table, column, refTable, refColumn, constraint]) => {
          // The query returns no schema for the referenced table, so that of the referring table
          // serves for both ends.
          const name = schemaName(catalog, schema)
          const [, , madeName] = madeColumn(name, table, column)
          const [, madeTable, madeRefColumn] = madeColumn(name, refTable, refColumn ?? '')
          return {
            schema: name,
            table,
            column: madeName,
            refSchema: name,
            refTable: madeTable,
            refColumn: madeRefColumn,
            constraint,
          } as SchemaInfo['foreignKeys'][number]
        })
        .filter(isWanted),
      indexes: indexes.map(
        ([catalog, schema, table, name, sql, unique]) =>
          ({
            schema: schemaName(catalog, schema),
            table,
            name,
            definition: sql ?? '',
            unique,
            primary: false,
          }) as NonNullable<SchemaInfo['indexes']>[number],
      ),
    }
  }
}

function detailsOf({ path, kind, sheet, bytes, linesAbove }: ViewSource): SchemaTable['details'] {
  // Zero lines above the table are left out like an undefined count, whereas a file of 0 bytes
  // still shows its size; only null hides that.
  return [
    { label: 'Source file', value: path },
    { label: 'Format', value: DATA_FILE_KIND_LABEL[kind] },
    ...(sheet === undefined ? [] : [{ label: 'Sheet', value: sheet }]),
    ...(linesAbove ? [{ label: 'Lines above the table', value: `${linesAbove}, not read` }] : []),
    ...(bytes === null ? [] : [{ label: 'File size', value: storedSize(bytes) }]),
  ]
}
