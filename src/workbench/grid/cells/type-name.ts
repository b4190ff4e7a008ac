// Reads the names of types: without their parameters, so that numeric(10,2) is numeric, and of an array's elements.

import { withoutSizes } from '../../base/without-sizes'

export function baseType(typeName = ''): string {
  return withoutSizes(typeName).trim().toLowerCase()
}

/** Returns the type of an array's elements, such as int4 for int4[] and _int4; undefined for other types. */
export function arrayElementType(typeName?: string): string | undefined {
  const name = baseType(typeName)
  if (name.endsWith('[]')) return name.slice(0, -2)
  return name.startsWith('_') ? name.slice(1) : undefined
}
