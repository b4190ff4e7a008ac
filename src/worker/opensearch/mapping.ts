// The fields of one or more indexes, as one tree.

import { isRecord } from '../../shared/is-record'
import type { OsMappingNode } from '../../shared/opensearch/records'
import type { OpenSearchConnection, SendOptions } from './connection'
import { encodeIndexPath } from './index-path'
import { jsonAnswer } from './json-answer'

/**
 * Field names as keys, each with its definition still unchecked, so readers test a value with
 * isRecord before using it.
 */
type Properties = Readonly<Record<string, unknown>>

export interface MappedField {
  readonly type: string | null
  readonly multiFields: readonly { readonly name: string; readonly type: string | null }[]
  readonly isNested: boolean // its objects are documents of their own, which an ordinary search passes over
}

export async function readMapping(
  connection: OpenSearchConnection,
  index: string,
): Promise<OsMappingNode> {
  const children = mergeMappingTrees(await readProperties(connection, index))
  return { name: index, type: null, children }
}

/** The properties of each index that the name or pattern stands for. */
export async function readProperties(
  connection: OpenSearchConnection,
  index: string,
  options?: SendOptions,
): Promise<Properties[]> {
  const path = `/${encodeIndexPath(index)}/_mapping`
  const body = jsonAnswer(await connection.read(path, undefined, options))
  return Object.values(body).map((entry) =>
    propertiesOf(isRecord(entry) ? entry.mappings : undefined),
  )
}

// A field while the indexes are merged. Names are kept in a map, since a mapping may have thousands.
interface MergedField {
  readonly types: Set<string | null> // the first one seen comes first
  /**
   * Unlike the types, only the first type seen for a sub-field is kept.
   */
  readonly multiFields: Map<string, string | null>
  readonly children: Map<string, MergedField>
}

/**
 * Example: msg is text in the first index and keyword in the second. The node gets the type 'text'
 * and the conflicts ['text', 'keyword'].
 */
export function mergeMappingTrees(indices: readonly Properties[]): OsMappingNode[] {
  const roots = new Map<string, MergedField>()
  // All indexes write into the same map, and this is what joins fields of the same name.
  for (const properties of indices) mergeInto(roots, properties)
  return nodesOf(roots)
}

/** Every field by its dotted path. Where indexes differ, the last one wins. */
export function flattenMappingProps(
  properties: Properties,
  fields = new Map<string, MappedField>(),
  parent = '',
  isNested = false,
): Map<string, MappedField> {
  // The map is handed down through the recursion and returned at the end. A field user with a
  // child id gives the entries 'user' and 'user.id', the parent first.
  for (const [name, property] of Object.entries(properties)) {
    if (!isRecord(property)) continue
    const path = parent + name
    const type = typeOf(property)
    fields.set(path, { type, multiFields: multiFieldsOf(property), isNested })
    // The flag starts with the children. A nested field is itself not marked, but all below it
    // are, at any depth: under a nested items, both items.lot and items.lot.sku carry it.
    flattenMappingProps(propertiesOf(property), fields, `${path}.`, isNested || type === 'nested')
  }
  return fields
}

function mergeInto(fields: Map<string, MergedField>, properties: Properties): void {
  for (const [name, property] of Object.entries(properties)) {
    if (!isRecord(property)) continue
    let field = fields.get(name)
    if (!field) {
      field = { types: new Set(), multiFields: new Map(), children: new Map() }
      fields.set(name, field)
    }
    // A missing type counts as well. If one index says 'long' and another gives no type, the set
    // holds two values, and nodesOf writes the null as 'unknown' in the conflicts.
    field.types.add(typeOf(property))
    for (const { name, type } of multiFieldsOf(property)) {
      if (!field.multiFields.has(name)) field.multiFields.set(name, type)
    }
    // A field without properties gives an empty record here, which ends the recursion.
    mergeInto(field.children, propertiesOf(property))
  }
}

function nodesOf(fields: ReadonlyMap<string, MergedField>): OsMappingNode[] {
  // Spreading false adds nothing, so multiFields and conflicts are absent, not empty, where there
  // is nothing to tell.
  return Array.from(fields, ([name, { types, multiFields, children }]) => ({
    name,
    type: [...types][0] ?? null,
    children: nodesOf(children),
    ...(multiFields.size > 0 && {
      multiFields: Array.from(multiFields, ([name, type]) => ({ name, type })),
    }),
    ...(types.size > 1 && { conflicts: [...types].map((type) => type ?? 'unknown') }),
  }))
}

function propertiesOf(mapping: unknown): Properties {
  return isRecord(mapping) && isRecord(mapping.properties) ? mapping.properties : {}
}

/**
 * A mapping may leave out the type of a plain object, so its properties tell. A written type, such
 * as nested, goes first.
 */
function typeOf(property: Properties): string | null {
  if (typeof property.type === 'string') return property.type
  return isRecord(property.properties) ? 'object' : null
}

function multiFieldsOf({ fields }: Properties): { name: string; type: string | null }[] {
  return Object.entries(isRecord(fields) ? fields : {}).map(([name, field]) => ({
    name,
    type: isRecord(field) && typeof field.type === 'string' ? field.type : null,
  }))
}
