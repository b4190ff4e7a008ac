// Which comparisons does a filter offer for a column of this type?

import { isNumericTypeName, isTemporalTypeName } from '../../base/column-type-class'
import { withoutSizes } from '../../base/without-sizes'
import type { TableFilter } from '../session/workbench-tab'

export type FilterOperator = TableFilter['op']
export type TypeClass = 'numeric' | 'text' | 'date' | 'json' | 'bool' | 'uuid' | 'array' | 'other'

export interface OperatorGroup {
  readonly heading: string
  readonly operators: readonly { readonly value: FilterOperator; readonly label: string }[]
}

export function categorize(typeName: string | undefined): TypeClass {
  if (typeName === undefined) return 'other'
  const base = withoutSizes(typeName).trim().toLowerCase()
  if (base.endsWith('[]')) return 'array'
  if (base === 'money' || isNumericTypeName(typeName)) return 'numeric'
  if (TEXT.has(base)) return 'text'
  if (
    isTemporalTypeName(typeName) ||
    /^(?:interval|time(?:stamp)? with(?:out)? time zone)$/.test(base)
  ) {
    return 'date'
  }
  if (base === 'json' || base === 'jsonb') return 'json'
  if (base === 'bool' || base === 'boolean') return 'bool'
  return base === 'uuid' ? 'uuid' : 'other'
}

export function operatorsFor(typeName: string | undefined): readonly OperatorGroup[] {
  switch (categorize(typeName)) {
    case 'numeric':
    case 'date':
    case 'uuid':
      return [ORDER, RANGE, NULLABILITY]
    case 'text':
    case 'json':
      return [EQUALITY, PATTERN, LIST, NULLABILITY]
    case 'bool':
      return [EQUALITY, NULLABILITY]
    case 'array':
    case 'other':
      return [EQUALITY, PATTERN, NULLABILITY]
  }
}

/** Short, for a chip: "contains" and not "contains (ILIKE)". */
export function operatorLabel(operator: string): string {
  const all = [ORDER, PATTERN, RANGE, NULLABILITY].flatMap(({ operators }) => operators)
  const label = all.find(({ value }) => value === operator)?.label ?? operator
  return label.replace(/ \([^()]*\)$/, '')
}

export function defaultOperatorFor(typeName: string | undefined): FilterOperator {
  const kind = categorize(typeName)
  return kind === 'text' || kind === 'json' ? 'ILIKE' : '='
}

export function needsValue(operator: FilterOperator): boolean {
  return operator !== 'IS NULL' && operator !== 'IS NOT NULL'
}

const TEXT = new Set(
  ['text', 'varchar', 'character varying', 'character', 'char', 'bpchar', 'name', 'citext'].concat(
    ['tinytext', 'mediumtext', 'longtext', 'string'], // MySQL, ClickHouse
  ),
)

const EQUALITY = group('Comparison', [
  ['=', '='],
  ['!=', '!='],
])
const ORDER = group('Comparison', [
  ['=', '='],
  ['!=', '!='],
  ['>', '>'],
  ['<', '<'],
  ['>=', '>='],
  ['<=', '<='],
])
const PATTERN = group('Pattern matching', [
  ['ILIKE', 'contains (ILIKE)'],
  ['LIKE', 'matches (LIKE)'],
  ['NOT ILIKE', 'does not contain'],
  ['NOT LIKE', 'does not match'],
])
const LIST = group('List', [
  ['IN', 'in list'],
  ['NOT IN', 'not in list'],
])
const RANGE = group('Range / list', [
  ['BETWEEN', 'between'],
  ['IN', 'in list'],
  ['NOT IN', 'not in list'],
])
const NULLABILITY = group('Nullability', [
  ['IS NULL', 'is null'],
  ['IS NOT NULL', 'is not null'],
])

function group(
  heading: string,
  operators: readonly (readonly [value: FilterOperator, label: string])[],
): OperatorGroup {
  return { heading, operators: operators.map(([value, label]) => ({ value, label })) }
}
