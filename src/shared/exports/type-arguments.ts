// What stands between the outer parentheses of a type, such as the two types of a map?

/** Split at the commas that are not nested deeper; `quoted` finds the names and texts that may hold some. */
export function typeArguments(type: string, quoted: RegExp): string[] {
  const found: string[] = []
  const inside = type.slice(type.indexOf('(') + 1, -1)
  let depth = 0
  let start = 0
  for (const { 0: token, index } of inside.matchAll(new RegExp(`${quoted.source}|[(),]`, 'gs'))) {
    if (token === '(') depth++
    else if (token === ')') depth--
    else if (token === ',' && depth === 0) {
      found.push(inside.slice(start, index).trim())
      start = index + 1
    }
  }
  found.push(inside.slice(start).trim())
  return found
}
