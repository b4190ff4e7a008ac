// Why a name for a new index or one of its fields cannot be used; undefined when it can.

export function indexNameError(name: string): string | undefined {
  if (name === '') return 'name required'
  if (name.length > 255) return 'must be 255 characters or fewer'
  if (name === '.' || name === '..') return 'cannot be . or ..'
  if (/^[_+-]/.test(name)) return 'cannot start with _, -, or +'
  if (name !== name.toLowerCase()) return 'must be lowercase'
  return /^[a-z\d][a-z\d._-]*$/.test(name) ? undefined : 'only a-z, 0-9, . _ -'
}

/** Returns the error of each field's name, in the order of the fields. */
export function fieldNameErrors(names: readonly string[]): (string | undefined)[] {
  return names.map((name, position) => {
    if (name === '') return 'name required'
    if (name !== name.trim()) return 'no leading/trailing whitespace'
    if (name.includes('"')) return 'no quote chars'
    const first = names.indexOf(name)
    return first < position ? `duplicate name (also at row ${first + 1})` : undefined
  })
}
