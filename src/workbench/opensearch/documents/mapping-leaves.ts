// The fields of an index that hold values, by their dotted paths: what a search may show, sort by and
// filter on.

import type { OsMappingNode } from '../../../shared/opensearch/records'

export interface MappingLeaf {
  readonly path: string
  readonly type: string | null
  readonly keyword: string | null // the path under which a text field can be sorted and counted
  readonly conflicts: readonly string[] | null // the types, where indexes map the field differently
}

export const DEFAULT_COLUMNS = 8

export function mappingLeafFields(
  nodes: readonly OsMappingNode[],
  parent = '',
): readonly MappingLeaf[] {
  return nodes.flatMap(({ name, type, children, multiFields = [], conflicts = [] }) => {
    const path = parent + name
    if (children.length > 0) return mappingLeafFields(children, `${path}.`)
    const keyword = multiFields.find((field) => field.type === 'keyword')
    return {
      path,
      type,
      keyword: keyword ? `${path}.${keyword.name}` : null,
      conflicts: conflicts.length > 1 ? conflicts : null,
    }
  })
}

/** Picks the columns to begin with. Of many fields, those with words in them say most about a document. */
export function pickDefaultColumns(leaves: readonly MappingLeaf[], most = DEFAULT_COLUMNS) {
  const holdsWords = ({ type }: MappingLeaf) => type !== null && PREFERRED_TYPES.has(type)
  const chosen =
    leaves.length <= most
      ? leaves
      : [...leaves.filter(holdsWords), ...leaves.filter((leaf) => !holdsWords(leaf))]
  return chosen.slice(0, most).map(({ path }) => path)
}

/** The field that sorts a column; null when nothing can. A column without a leaf is tried all the same. */
export function sortPath(leaf: MappingLeaf | undefined, column: string): string | null {
  if (!leaf) return column
  if (leaf.type === 'text') return leaf.keyword
  return leaf.type !== null && UNSORTABLE_TYPES.has(leaf.type) ? null : leaf.path
}

const PREFERRED_TYPES = new Set(['text', 'keyword', 'match_only_text', 'wildcard'])
const UNSORTABLE_TYPES = new Set(['object', 'nested', 'geo_shape', 'binary', 'knn_vector'])
