// The structure of a connected database, the same record for every engine.
// Lists that came later have defaults, so that a snapshot of an earlier version still reads back.

import { z } from 'zod'

export const SchemaTable = z.object({
  schema: z.string(),
  name: z.string(),
  kind: z.enum(['table', 'view', 'matview', 'foreign', 'partitioned']),
  rowCountEstimate: z.number().nullable(),
  partitionOf: z
    .object({ schema: z.string(), name: z.string(), isDefault: z.boolean().optional() })
    .nullable()
    .optional(),
  savesAtOnce: z.literal(true).optional(), // its engine has no transactions, so nothing is ever undone
  implicitRowid: z.string().optional(), // SQLite: finds the rows of a table without primary key
  copiedAt: z.string().optional(), // DuckDB: the table is a copy, of what a file held at this moment
  isSmallFile: z.literal(true).optional(), // DuckDB: the view shows a file whose rows are counted in no time
  sortingKey: z.string().optional(), // ClickHouse: the SQL expression by which the table's rows are sorted
  details: z.array(z.object({ label: z.string(), value: z.string() })).optional(),
})
export type SchemaTable = z.infer<typeof SchemaTable>

export const SchemaColumn = z.object({
  schema: z.string(),
  table: z.string(),
  name: z.string(),
  dataType: z.string(),
  ordinal: z.int(), // from 1; PostgreSQL keeps the gaps of dropped columns
  isPrimaryKey: z.boolean().default(false),
  keyPosition: z.int().optional(), // from 1: the place in the primary key
  isNullable: z.boolean().default(true),
  hasDefault: z.boolean().default(false), // also an identity or a generated value
  defaultExpr: z.string().nullable().optional(),
  identity: z.enum(['always', 'by default']).nullable().optional(),
  isGenerated: z.boolean().optional(), // computed by the server, which refuses any other value
  isVirtual: z.boolean().optional(), // PostgreSQL: a generated column is computed when read, and not stored
  collation: z.string().optional(), // PostgreSQL: where it is not that of the type, as SQL
  isLeftOut: z.boolean().optional(), // SELECT * does not show it
  operatorSchema: z.string().optional(), // PostgreSQL: of the type's own operators, where the server has none for it
  isRow: z.boolean().optional(), // PostgreSQL: holds composite values, or lists of them
  isReadable: z.boolean().optional(), // set when the account may read only some columns, so that SELECT * is refused
})
export type SchemaColumn = z.infer<typeof SchemaColumn>

const KeyAction = z.enum(['NO ACTION', 'RESTRICT', 'CASCADE', 'SET NULL', 'SET DEFAULT'])

// One for each column of a key; those of a composite key share their `constraint`.
export const SchemaForeignKey = z.object({
  schema: z.string(),
  table: z.string(),
  column: z.string(),
  refSchema: z.string(),
  refTable: z.string(),
  refColumn: z.string(),
  constraint: z.string().optional(),
  onDelete: KeyAction.optional(),
  onUpdate: KeyAction.optional(),
})
export type SchemaForeignKey = z.infer<typeof SchemaForeignKey>

export const SchemaIndex = z.object({
  schema: z.string(),
  table: z.string(),
  name: z.string(),
  definition: z.string(),
  unique: z.boolean().default(false),
  primary: z.boolean().default(false),
})
export type SchemaIndex = z.infer<typeof SchemaIndex>

export const SchemaConstraint = z.object({
  schema: z.string(),
  table: z.string(),
  name: z.string(),
  definition: z.string(),
})
export type SchemaConstraint = z.infer<typeof SchemaConstraint>

export const SchemaTrigger = z.object({
  schema: z.string(),
  table: z.string(),
  name: z.string(),
  definition: z.string().optional(),
})
export type SchemaTrigger = z.infer<typeof SchemaTrigger>

export const SchemaRoutine = z.object({
  schema: z.string(),
  name: z.string(),
  kind: z.enum(['function', 'procedure']),
  args: z.string(), // tells overloads apart
  returns: z.string().nullable(),
  oid: z.int(),
  isVolatile: z.boolean().optional(), // may return another value each time; undefined when not known
})
export type SchemaRoutine = z.infer<typeof SchemaRoutine>

export const SchemaSequence = z.object({ schema: z.string(), name: z.string() })
export type SchemaSequence = z.infer<typeof SchemaSequence>

export const SchemaType = z.object({
  schema: z.string(),
  name: z.string(),
  kind: z.enum(['enum', 'composite', 'domain', 'range']),
  values: z.array(z.string()).optional(), // the labels of an enum
})
export type SchemaType = z.infer<typeof SchemaType>

export const SchemaExtension = z.object({
  name: z.string(),
  schema: z.string(),
  version: z.string(),
})
export type SchemaExtension = z.infer<typeof SchemaExtension>

export const SchemaInfo = z.object({
  schemas: z.array(z.object({ name: z.string() })),
  tables: z.array(SchemaTable),
  columns: z.array(SchemaColumn),
  foreignKeys: z.array(SchemaForeignKey).default([]),
  indexes: z.array(SchemaIndex).optional(), // absent: not read
  // PostgreSQL: the constraints that columns, keys and indexes do not tell whole. Absent: not read.
  constraints: z.array(SchemaConstraint).optional(),
  triggers: z.array(SchemaTrigger).optional(),
  routines: z.array(SchemaRoutine).default([]),
  sequences: z.array(SchemaSequence).default([]),
  types: z.array(SchemaType).default([]),
  extensions: z.array(SchemaExtension).default([]),
  // Tables that another transaction is changing, so that their defaults and indexes could not be read.
  lockedTables: z.array(z.object({ schema: z.string(), name: z.string() })).optional(),
})
export type SchemaInfo = z.infer<typeof SchemaInfo>

// What to read: everything, unless a field says otherwise.
export const IntrospectOpts = z.object({
  objects: z.boolean().optional(), // schemas, tables, routines, sequences, types, extensions
  columns: z.boolean().optional(), // columns, foreign keys, indexes
  columnSchemas: z.array(z.string()).optional(), // only the columns of these schemas
  // Only tables and views with these names, in whatever schema. Engines that read fast read all.
  tables: z.array(z.string()).optional(),
})
export type IntrospectOpts = z.infer<typeof IntrospectOpts>
