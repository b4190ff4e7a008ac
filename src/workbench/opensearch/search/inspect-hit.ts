// The selected hit as the details panel shows it: what the cluster says of it, then every value of the
// document.

import type { OsHit } from '../../../shared/opensearch/records'
import type { InspectedRow } from '../../store/use-workbench'
import { displayValue } from '../documents/display-value'
import type { MappingLeaf } from '../documents/mapping-leaves'
import { flattenSource, sourceOf } from '../documents/source-values'

/**
 * Builds one list of fields and derives both columns and row from it, since a value belongs to its
 * column by position alone. Filtering or sorting one of them without the other would put values
 * under wrong names.
 */
export function inspectedHit(
  hit: OsHit,
  {
    tabId,
    rowNumber,
    leaves,
  }: { tabId: string; rowNumber: number; leaves: readonly MappingLeaf[] },
): InspectedRow {
  const types = new Map(leaves.map(({ path, type }) => [path, type]))
  const fields = [
    ...[
      { name: '_id', type: 'id', value: hit.id },
      { name: '_index', type: 'index', value: hit.index },
      ...(hit.routing === undefined
        ? []
        : [{ name: '_routing', type: 'routing', value: hit.routing }]),
      { name: '_score', type: 'score', value: hit.score },
    ],
    ...Array.from(flattenSource(sourceOf(hit)), ([name, value]) => {
      // The type in the mapping wins; the kind of the value itself is named only for a path that
      // the mapping lacks.
      const type = types.get(name) ?? kindOf(value)
      return { name, type, value: type === 'geo_point' ? displayValue(value, type) : value }
    }),
  ]
  return {
    tabId,
    rowNumber,
    columnIndex: 0,
    columns: fields.map(({ name, type }) => ({ name, dataTypeID: 0, dataTypeName: type })),
    row: fields.map(({ value }) => value),
  }
}

function kindOf(value: unknown): string {
  // Has to come before typeof, which calls null an "object", as it does an array.
  if (value === null || value === undefined) return 'null'
  return Array.isArray(value) ? 'array' : typeof value
}
