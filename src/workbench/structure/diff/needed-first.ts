// What the new tables and columns need besides themselves, and the script does not make.

import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { ident, qualifiedName } from '../../../shared/sql/postgres-names'
import { ownerKey, relationKey } from '../columns-by-relation'
import type { SchemaDiff } from './compute-diff'

export function neededFirst(diff: SchemaDiff, from: SchemaInfo, to: SchemaInfo): string[] {
  const added = [...diff.addedTables, ...diff.kindChanges]
  const addedKeys = new Set(added.map(relationKey))
  const types = new Set(
    [
      ...to.columns.filter((column) => addedKeys.has(ownerKey(column))),
      ...diff.changes.flatMap(({ addedCols }) => addedCols),
    ].map(({ dataType }) => dataType),
  )
  for (const { to: type } of diff.changes.flatMap(({ typeChanges }) => typeChanges)) types.add(type)
  const elements = new Set([...types].map((type) => type.replace(/(?<!\[\])(?:\[\])+$/, '')))

  const schemasBefore = new Set(from.schemas.map(({ name }) => name))
  const typesBefore = new Set(from.types.map(relationKey))
  const newSchemas = new Set(
    added.map(({ schema }) => schema).filter((name) => !schemasBefore.has(name)),
  )
  const newTypes = to.types.filter((type) => {
    const isUsed =
      elements.has(ident(type.name)) || elements.has(qualifiedName(type.schema, type.name))
    return isUsed && !typesBefore.has(relationKey(type))
  })
  return [
    ...[...newSchemas].map((name) => `schema ${ident(name)}`),
    ...newTypes.map(({ schema, name }) => `type ${qualifiedName(schema, name)}`),
  ]
}
