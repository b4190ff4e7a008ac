// The name of a type without what stands in parentheses: `numeric(10,2)` is numeric.

export function withoutSizes(typeName: string): string {
  const open = typeName.indexOf('(')
  const close = typeName.lastIndexOf(')')
  return open < 0 || close < open ? typeName : typeName.slice(0, open) + typeName.slice(close + 1)
}
