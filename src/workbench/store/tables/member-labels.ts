// Which values may an ENUM or SET column of MySQL hold? They stand in the column's own type: enum('a','it''s').

import type { SchemaColumn } from '../../../shared/schema/schema-info'

export function memberLabels(columnType = '', kind: 'enum' | 'set' = 'enum'): string[] | undefined {
  if (!columnType.toLowerCase().startsWith(`${kind}(`) || !columnType.endsWith(')'))
    return undefined
  return columnType
    .match(/'(?:[^']|'')*'/g)
    ?.map((label) => label.slice(1, -1).replaceAll("''", "'"))
}

/**
 * Whether the server would take the text for the place of a member: it stores 'medium' for a 2. Other texts
 * that are no member are refused.
 */
export function isPlaceOfMember(
  { dataType }: SchemaColumn,
  text: string | null | undefined,
): boolean {
  if (!text || !/^[\s\d+-]+$/.test(text)) return false
  if (memberLabels(dataType, 'set')) return !memberLabels(dataType, 'set')!.includes(text.trimEnd())
  return memberLabels(dataType)?.includes(text.trimEnd()) === false
}
