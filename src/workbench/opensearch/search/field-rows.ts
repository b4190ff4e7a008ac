// The rows of the field list: the fields, and below an opened one what is known of its values.

import type { OsFieldStats } from '../../../shared/opensearch/records'
import type { MappingLeaf } from '../documents/mapping-leaves'

export type FieldListRow = FieldRowData | FieldNote | FieldValue

export interface FieldRowData {
  readonly kind: 'field'
  readonly key: string
  readonly parentKey: null
  readonly expanded: boolean
  readonly leaf: MappingLeaf
  readonly stats: OsFieldStats | undefined
}

export interface FieldNote {
  readonly kind: 'note'
  readonly key: string
  readonly parentKey: string
  readonly text: string
}

export interface FieldValue {
  readonly kind: 'value'
  readonly key: string
  readonly parentKey: string
  readonly path: string
  readonly value: string
  readonly isText: boolean // and no number or date, which the cluster also lists as texts
  readonly count: number
  readonly share: number // its count, divided by that of the most frequent value
}

export function filterFields(
  leaves: readonly MappingLeaf[],
  filter: string,
): readonly MappingLeaf[] {
  const term = filter.trim().toLowerCase()
  return leaves.filter(({ path }) => path.toLowerCase().includes(term))
}

export function fieldRows(
  leaves: readonly MappingLeaf[],
  fieldStats: ReadonlyMap<string, OsFieldStats>,
  opened: ReadonlySet<string>,
): readonly FieldListRow[] {
  return leaves.flatMap((leaf): FieldListRow[] => {
    const { path: key } = leaf
    const stats = fieldStats.get(key)
    const expanded = opened.has(key)
    const row = { kind: 'field', key, parentKey: null, expanded, leaf, stats } as const
    return expanded ? [row, ...detailsOf(leaf, stats)] : [row]
  })
}

function detailsOf({ path, type, conflicts }: MappingLeaf, stats: OsFieldStats | undefined) {
  const notes = [
    ...(conflicts ? [`Mapped differently across indices: ${conflicts.join(', ')}`] : []),
    ...notesOf(stats),
  ]
  const values = stats?.error ? [] : (stats?.topValues ?? [])
  const isText = conflicts !== null || !NUMERIC.test(type ?? '')
  const most = Math.max(1, ...values.map(({ count }) => count))
  return [
    ...notes.map((text, at): FieldNote => ({
      kind: 'note',
      key: `${path} note ${at}`,
      parentKey: path,
      text,
    })),
    ...values.map(({ value, count }, at): FieldValue => ({
      kind: 'value',
      key: `${path} value ${at}`,
      parentKey: path,
      path,
      value,
      isText,
      count,
      share: count / most,
    })),
  ]
}

const NUMERIC =
  /^(?:(?:unsigned_)?long|integer|short|byte|double|(?:half_|scaled_)?float|date|date_nanos)$/

function notesOf(stats: OsFieldStats | undefined): string[] {
  if (!stats) return ['Loading…']
  if (stats.error) return [stats.error]
  const { cardinality, aggField, topValues } = stats
  const via = aggField ? ` · via ${aggField}` : ''
  return [
    ...(cardinality === null ? [] : [`cardinality ≈ ${cardinality.toLocaleString()}${via}`]),
    ...(topValues.length === 0 ? ['No top values'] : []),
  ]
}
