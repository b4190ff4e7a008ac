// Tables as source text: types, models or DDL, from what the schema says of them.

import { dialectFor, type SqlDialect } from '../../../shared/engines/sql-dialect'
import { keyColumns } from '../../../shared/schema/key-columns'
import type { SchemaColumn, SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'
import { ownerKey, relationKey } from '../../../shared/schema/relation-key'
import { columnsByRelation } from '../columns-by-relation'
import {
  pascal,
  prismaIdentifier,
  pythonIdentifier,
  singleQuotedJs,
  tsIdentifier,
  tsKey,
  uniqueIdentifiers,
} from './code-names'
import { drizzleType, prismaType, pythonType, sqlAlchemyType, tsType, zodType } from './type-maps'

/**
 * The const assertion keeps each value as a literal type, from which CodeTarget is made. A new
 * entry here does not compile until `languages` has one of the same name. The dialog lists the
 * targets in this order.
 */
export const TARGETS = [
  { value: 'ts', label: 'TypeScript interfaces' },
  { value: 'zod', label: 'Zod schemas' },
  { value: 'prisma', label: 'Prisma model' },
  { value: 'drizzle', label: 'Drizzle (pg-core)' },
  { value: 'sqlalchemy', label: 'SQLAlchemy 2.0' },
  { value: 'sql', label: 'CREATE TABLE (DDL)' },
] as const
export type CodeTarget = (typeof TARGETS)[number]['value']

/** In the order of `tables`. The SQL is for the engine that they come from. */
export function generateCode(
  target: CodeTarget,
  schema: SchemaInfo,
  tables: readonly SchemaTable[],
  engine?: string,
): string {
  // The lookup works only because relationKey of a table and ownerKey of its columns give the same
  // string. A table whose columns are not known gets an empty list and still a block, with nothing
  // in its body.
  const columnsOf = columnsByRelation(schema)
  const chosen = tables.map((table) => ({
    table,
    columns: columnsOf.get(relationKey(table)) ?? [],
  }))
  // A language that does not say otherwise has no header and a blank line between its blocks.
  const { header = () => [], separator = '\n\n', block } = languages[target]
  const dialect = dialectFor(engine)
  const blocks = chosen.map(({ table, columns }) => block(table, columns, dialect)).join(separator)
  // The header sees the columns of all chosen tables at once, so that an import is written once
  // and can depend on what any table needs. A header that ends in '' leaves a blank line above the
  // first block.
  return [...header(chosen.flatMap(({ columns }) => columns)), blocks].join('\n')
}

interface Language {
  readonly header?: (columns: readonly SchemaColumn[]) => readonly string[] // lines above all blocks
  readonly separator?: string
  /**
   * Gets the columns in table order. Only the SQL block uses the dialect.
   */
  readonly block: (
    table: SchemaTable,
    columns: readonly SchemaColumn[],
    dialect: SqlDialect,
  ) => string
}

const SQLALCHEMY_HEADER = [
  'from sqlalchemy.orm import DeclarativeBase, Mapped, mapped_column',
  'from sqlalchemy import String, Integer, Boolean, DateTime, Numeric, JSON',
  '',
  'class Base(DeclarativeBase): ...',
  '',
]

const languages: Readonly<Record<CodeTarget, Language>> = {
  ts: {
    // pascal alone does not give a valid name, so tsIdentifier follows it: 2024 "odd" table's
    // first becomes 2024 Odd"TableS and then _2024_Odd_TableS.
    block: ({ name }, columns) =>
      lines(
        `export interface ${tsIdentifier(pascal(name))} {`,
        columns.map(({ name, dataType, isNullable }) => {
          // A nullable column becomes a union with null and not an optional property: the key is
          // there even when the value is not.
          return `  ${tsKey(name)}: ${tsType(dataType)}${isNullable ? ' | null' : ''};`
        }),
        '}',
      ),
  },

  zod: {
    header: () => [`import { z } from 'zod';`, ''],
    separator: '\n',
    block({ name }, columns) {
      const type = tsIdentifier(pascal(name))
      const fields = columns.map(({ name, dataType, isNullable }) => {
        // The key is quoted in every case, so no name needs a check. As with the interface,
        // nullable() lets the value be null but still demands the key.
        return `  ${JSON.stringify(name)}: ${zodType(dataType)}${isNullable ? '.nullable()' : ''},`
      })
      // The schema and its type can share a name because TypeScript keeps values and types apart.
      return lines(
        `export const ${type} = z.object({`,
        fields,
        '});',
        `export type ${type} = z.infer<typeof ${type}>;`,
      )
    },
  },

  prisma: {
    block(table, columns) {
      const names = columns.map(({ name }) => name)
      // Runs parallel to `columns`: fields[at] is the Prisma name of columns[at]. The key and the
      // maps below depend on that.
      const fields = uniqueIdentifiers(names, prismaIdentifier)
      const keyFields = keyColumns(columns).map((column) => fields[columns.indexOf(column)]!)
      const hasOneKey = keyFields.length === 1 // Prisma writes a key of several fields below them, as @@id
      return lines(
        `model ${prismaIdentifier(pascal(table.name))} {`,
        columns.map(({ name, dataType, isNullable, isPrimaryKey }, at) => {
          const optional = isNullable ? '?' : ''
          const id = isPrimaryKey && hasOneKey ? ' @id' : ''
          const map = fields[at] === name ? '' : ` @map(${JSON.stringify(name)})`
          return `  ${fields[at]} ${prismaType(dataType)}${optional}${id}${map}`
        }),
        ...(keyFields.length > 1 ? [`  @@id([${keyFields.join(', ')}])`] : []),
        `  @@map(${JSON.stringify(table.name)})`,
        '}',
      )
    },
  },

  drizzle: {
    header(columns) {
      const keys = columns.filter(({ isPrimaryKey }) => isPrimaryKey)
      // Fewer owners than key columns means that some table has a key of several columns. Keys id
      // and line of one table and id of another make 2 owners for 3 columns, so primaryKey is
      // imported. With one key column each, 2 < 2 is false.
      const hasLongKey = new Set(keys.map(ownerKey)).size < keys.length
      return [
        'import { pgTable, text, integer, boolean, timestamp, numeric, uuid, jsonb, varchar' +
          `${hasLongKey ? ', primaryKey' : ''} } from 'drizzle-orm/pg-core';`,
        '',
      ]
    },
    separator: '\n',
    block(table, columns) {
      const key = keyColumns(columns)
      // Brackets with a quoted name work for any column, also one that could not follow a dot.
      const keyFields = key.map(({ name }) => `table[${singleQuotedJs(name)}]`).join(', ')
      return lines(
        `export const ${tsIdentifier(pascal(table.name))} = pgTable(${singleQuotedJs(table.name)}, {`,
        columns.map(({ name, dataType, isNullable, isPrimaryKey }) => {
          const isKey = isPrimaryKey && key.length === 1 // a key of several columns stands below them
          const rules = `${isKey ? '.primaryKey()' : ''}${isNullable ? '' : '.notNull()'}`
          return `  ${tsKey(name)}: ${drizzleType(dataType)}(${singleQuotedJs(name)})${rules},`
        }),
        key.length > 1 ? `}, (table) => [primaryKey({ columns: [${keyFields}] })]);` : '});',
      )
    },
  },

  sqlalchemy: {
    // The import of datetime is added only if some column maps to it.
    header: (columns) => [
      ...SQLALCHEMY_HEADER,
      ...(columns.some(({ dataType }) => pythonType(dataType) === 'datetime')
        ? ['from datetime import datetime', '']
        : []),
    ],
    separator: '\n',
    block(table, columns) {
      const names = columns.map(({ name }) => name)
      // Parallel to `columns`, as in the Prisma block. Names that Python or the model cannot take
      // get an underscore: class becomes class_.
      const attributes = uniqueIdentifiers(names, pythonIdentifier)
      return lines(
        `class ${pythonIdentifier(pascal(table.name))}(Base):`,
        [`    __tablename__ = ${JSON.stringify(table.name)}`],
        columns
          .map(({ name, dataType, isNullable, isPrimaryKey }, at) => {
            const type = `${pythonType(dataType)}${isNullable ? ' | None' : ''}`
            // The order matters, since Python wants positional arguments before named ones. A
            // nullable integer column called class gives class_: Mapped[int | None] =
            // mapped_column("class", Integer).
            const options = [
              ...(attributes[at] === name ? [] : [JSON.stringify(name)]),
              sqlAlchemyType(dataType),
              ...(isPrimaryKey ? ['primary_key=True'] : []),
              ...(isNullable ? [] : ['nullable=False']),
            ]
            return `    ${attributes[at]}: Mapped[${type}] = mapped_column(${options.join(', ')})`
          })
          .join('\n'),
      )
    },
  },

  sql: {
    // The two functions are taken off the dialect and called on their own, so they must not rely
    // on `this`.
    block({ schema, name }, columns, { qualify, quoteIdent }) {
      const key = keyColumns(columns)
      const keyNames = key.map((column) => quoteIdent(column.name)).join(', ')
      // The key is a line of its own even for a single column, so one form serves for every
      // length. Joining with commas leaves none after the last line, with or without a key. The
      // data type is written just as the schema gives it.
      return lines(
        `CREATE TABLE ${qualify(schema, name)} (`,
        [
          ...columns.map((column) => {
            const rule = column.isNullable ? '' : ' NOT NULL'
            return `  ${quoteIdent(column.name)} ${column.dataType}${rule}`
          }),
          ...(key.length > 0 ? [`  PRIMARY KEY (${keyNames})`] : []),
        ].join(',\n'),
        ');',
      )
    },
  },
}

/** A list without entries leaves an empty line. */
function lines(...parts: (string | readonly string[])[]): string {
  return parts.map((part) => (typeof part === 'string' ? part : part.join('\n'))).join('\n')
}
