// The name of a type without what stands in parentheses, so that numeric(10,2) is told to be numeric.

import { withoutSizes } from '../../base/without-sizes'

export function baseType(typeName = ''): string {
  return withoutSizes(typeName).trim().toLowerCase()
}

/** Of int4[] and _int4 it is int4; undefined for what is no array. */
export function arrayElementType(typeName?: string): string | undefined {
  const name = baseType(typeName)
  if (name.endsWith('[]')) return name.slice(0, -2)
  return name.startsWith('_') ? name.slice(1) : undefined
}
