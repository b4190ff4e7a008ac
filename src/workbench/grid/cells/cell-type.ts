// What kind of value does a column hold? The kind decides which editor its cells get, and how typed values are checked.

import { dialectFor } from '../../../shared/engines/sql-dialect'
import type { ColumnMeta } from '../../../shared/results/query-result'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { memberLabels } from '../../store/tables/member-labels'
import { isSetByServer } from '../../store/tables/set-by-server'
import { tableColumns } from '../../store/tables/table-key'
import { byteaSize } from './binary-text'
import { arrayElementType, baseType } from './type-name'

export type SmartEditorKind =
  | 'array'
  | 'json'
  | 'date'
  | 'time'
  | 'timestamp'
  | 'timestamptz'
  | 'bool'
  | 'uuid'
  | 'bytea'
  | 'enum'
  | 'text' // edited on one line, in the cell

export interface CellType {
  readonly kind: SmartEditorKind
  readonly name: string // as the result names it
  readonly checkedAs: string // PostgreSQL's name for the type, by whose rules typed values are checked
  readonly labels: readonly string[] | undefined // of an enum, or of an array of one
  readonly isSetByServer: boolean // nobody can type a value for it
}

export interface CellTypeSources {
  readonly engine: string | undefined
  readonly schema: SchemaInfo | null
  readonly tableSchema?: string | undefined
  readonly tableName?: string | undefined
}

export function cellTypesOf(
  columns: readonly ColumnMeta[],
  { engine, schema, tableSchema = '', tableName = '' }: CellTypeSources,
): CellType[] {
  const { checkedTypes } = dialectFor(engine)
  const own = new Map(
    tableColumns(schema, tableSchema, tableName).map((column) => [column.name, column]),
  )
  return columns.map(({ name: column, dataTypeName: name }) => {
    const checkedAs = checkedTypes.get(baseType(name)) ?? name
    const known = own.get(column)
    const labels = memberLabels(known?.dataType) ?? enumLabelsFor(schema, name)
    const kind = smartEditorKind(checkedAs, labels)
    return { kind, name, checkedAs, labels, isSetByServer: !!known && isSetByServer(known) }
  })
}

export function smartEditorKind(
  typeName: string | undefined,
  enumLabels?: readonly string[],
): SmartEditorKind {
  if (arrayElementType(typeName) !== undefined) return 'array'
  return kinds.get(baseType(typeName)) ?? (enumLabels?.length ? 'enum' : 'text')
}

/** SQLite keeps any text in any column. What is neither bytes nor true or false is edited as a text. */
export function typeOfValue(type: CellType, text: string | null | undefined): CellType {
  if (text === null || text === undefined) return type
  const isText =
    (type.kind === 'bytea' && byteaSize(text) === undefined) ||
    (type.kind === 'bool' && !/^(?:true|false|[01])?$/i.test(text))
  return isText ? { ...type, kind: 'text' } : type
}

/**
 * Returns the labels of an enum type; undefined for a type without labels. A result names its types without
 * their schema, so of several enums with one name any label may be meant.
 */
export function enumLabelsFor(
  schema: SchemaInfo | null | undefined,
  typeName: string | undefined,
): readonly string[] | undefined {
  const name = arrayElementType(typeName) ?? baseType(typeName)
  if (!schema || name === '') return undefined
  const matches = schema.types.filter(
    (type) =>
      type.kind === 'enum' &&
      [type.name, `${type.schema}.${type.name}`].some((own) => own.toLowerCase() === name),
  )
  const labels = new Set(matches.flatMap(({ values = [] }) => values))
  return labels.size > 0 ? [...labels] : undefined
}

const kinds = new Map<string, SmartEditorKind>([
  ['json', 'json'],
  ['jsonb', 'json'],
  ['date', 'date'],
  ['time', 'time'],
  ['timetz', 'time'],
  ['time without time zone', 'time'],
  ['time with time zone', 'time'],
  ['timestamp', 'timestamp'],
  ['timestamp without time zone', 'timestamp'],
  ['timestamptz', 'timestamptz'],
  ['timestamp with time zone', 'timestamptz'],
  ['bool', 'bool'],
  ['boolean', 'bool'],
  ['uuid', 'uuid'],
  ['bytea', 'bytea'],
])
