// The fields of an index as the rows of a table, those of an object below it.

import type { OsMappingNode } from '../../../shared/opensearch/records'

export interface FieldRow {
  readonly path: string
  readonly type: string | null
  readonly depth: number
  readonly properties: number // fields directly below it
  readonly multiFields: string
  readonly conflicts: string | null // where indexes map the field differently
}

export function flattenMapping(
  nodes: readonly OsMappingNode[],
  parent = '',
  depth = 0,
): readonly FieldRow[] {
  return nodes.flatMap(({ name, type, children, multiFields = [], conflicts = [] }) => {
    const path = parent + name
    const row = {
      path,
      type,
      depth,
      properties: children.length,
      multiFields: multiFields.map((field) => `${field.name} (${field.type ?? '?'})`).join(', '),
      conflicts: conflicts.length > 1 ? conflicts.join(' / ') : null,
    }
    return [row, ...flattenMapping(children, `${path}.`, depth + 1)]
  })
}
