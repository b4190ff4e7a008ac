import { baseType } from '../cells/type-name'

/** Whether an empty text is a value of this type. */
export function isTextLikeType(typeName: string | undefined): boolean {
  return TEXT_TYPES.has(baseType(typeName))
}

const TEXT_TYPES = new Set([
  'text',
  'varchar',
  'character varying',
  'bpchar',
  'char',
  'character',
  'name',
  'citext',
  'unknown',
])
