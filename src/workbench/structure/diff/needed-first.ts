// Lists the schemas, extensions and types that the new tables and columns need, but that the script does not
// create.

import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { plainIdent, qualifiedName } from '../../../shared/sql/postgres-names'
import { ownerKey, relationKey } from '../../../shared/schema/relation-key'
import type { SchemaDiff } from './compute-diff'

/**
 * Collects the types of added relations, added columns and retyped columns, then reports what the
 * old schema lacks: schemas, extensions and types, in that order. Types are matched by schema and
 * name, so one that exists before with another definition is not listed. Without additions or
 * alterations the list is empty.
 */
export function neededFirst(diff: SchemaDiff, from: SchemaInfo, to: SchemaInfo): string[] {
  // A relation that changed its kind is made anew, so it counts as added.
  const added = [...diff.addedTables, ...diff.kindChanges]
  if (added.length + diff.changes.length === 0) return []
  const addedKeys = new Set(added.map(relationKey))
  const types = new Set(
    [
      ...to.columns.filter((column) => addedKeys.has(ownerKey(column))),
      ...diff.changes.flatMap(({ addedCols }) => addedCols),
    ].map(({ dataType }) => dataType),
  )
  for (const { to: type } of diff.changes.flatMap(({ typeChanges }) => typeChanges)) types.add(type)
  // An array needs its element type: app."Mood"[] becomes app."Mood", while integer stays as it
  // is.
  const elements = new Set([...types].map((type) => type.replace(/(?<!\[\])(?:\[\])+$/, '')))

  const schemasBefore = new Set(from.schemas.map(({ name }) => name))
  const typesBefore = new Set(from.types.map(relationKey))
  const newSchemas = new Set(
    added.map(({ schema }) => schema).filter((name) => !schemasBefore.has(name)),
  )
  // A column may name its type with or without the schema. A bare name matches types of that name
  // in every schema.
  const usedTypes = to.types.filter(
    ({ schema, name }) =>
      elements.has(plainIdent(name)) || elements.has(qualifiedName(schema, name)),
  )
  const newTypes = usedTypes.filter((type) => !typesBefore.has(relationKey(type)))
  const extensionsBefore = new Set(from.extensions.map(({ name }) => name))
  // Nobody knows which extension brings a type or an index method.
  const newExtensions =
    types.size > 0 ? to.extensions.filter(({ name }) => !extensionsBefore.has(name)) : []
  return [
    ...[...newSchemas].map((name) => `schema ${plainIdent(name)}`),
    ...newExtensions.map(({ name }) => `extension ${plainIdent(name)} if it is used`),
    ...newTypes.map(({ schema, name }) => `type ${qualifiedName(schema, name)}`),
  ]
}
