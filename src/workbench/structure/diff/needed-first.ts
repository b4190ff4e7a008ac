// Lists the schemas, extensions and types that the new tables and columns need, but that the script does not
// create.

import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { plainIdent, qualifiedName } from '../../../shared/sql/postgres-names'
import { ownerKey, relationKey } from '../../../shared/schema/relation-key'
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
  const usedTypes = to.types.filter(
    ({ schema, name }) =>
      elements.has(plainIdent(name)) || elements.has(qualifiedName(schema, name)),
  )
  const newTypes = usedTypes.filter((type) => !typesBefore.has(relationKey(type)))
  // The schema does not list the types of extensions, nor which of them brings one.
  const own = new Set(
    usedTypes.flatMap(({ schema, name }) => [plainIdent(name), qualifiedName(schema, name)]),
  )
  const needsExtension =
    [...elements].some((type) => !own.has(type) && !BUILT_IN.test(type)) ||
    // Such an index may need an extension for ordinary types.
    to.indexes?.some(
      (index) => addedKeys.has(ownerKey(index)) && GIST_OR_GIN.test(index.definition),
    )
  const extensionsBefore = new Set(from.extensions.map(({ name }) => name))
  const newExtensions = needsExtension
    ? to.extensions.filter(({ name }) => !extensionsBefore.has(name))
    : []
  return [
    ...[...newSchemas].map((name) => `schema ${plainIdent(name)}`),
    ...newExtensions.map(({ name }) => `extension ${plainIdent(name)}`),
    ...newTypes.map(({ schema, name }) => `type ${qualifiedName(schema, name)}`),
  ]
}

const GIST_OR_GIN = / USING (?:gist|gin) /

const BUILT_IN =
  /^(?:"char"|(?:aclitem|bigint|bit|boolean|box|bytea|char|character|cid|cidr|circle|date|double|inet|integer|interval|json|jsonb|jsonpath|line|lseg|macaddr|macaddr8|money|name|numeric|oid|path|pg_lsn|pg_snapshot|point|polygon|real|refcursor|reg[a-z]+|smallint|text|tid|time|timestamp|tsquery|tsvector|txid_snapshot|uuid|xid|xid8|xml|(?:int4|int8|num|ts|tstz|date)(?:multi)?range)\b)/
