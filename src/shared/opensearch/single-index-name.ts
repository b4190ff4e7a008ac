// Creating or deleting an index takes one name: a pattern or a list could delete every index.

/** Why a name does not stand for exactly one index; undefined when it does. */
export function osSingleIndexNameError(name: string): string | undefined {
  if (name === '' || name !== name.trim()) return 'index name must be a single concrete name'
  if (/[*?,\s/\\%]/.test(name)) {
    return 'index name must be a single concrete name (no wildcards or lists)'
  }
  if (/^[_+-]/.test(name) || name === '.' || name === '..') {
    return 'index name must not start with "_", "-" or "+"'
  }
  if (name.toLowerCase() === 'all') return 'index name must be a single concrete name'
  return undefined
}

export function assertOsSingleIndexName(name: string): void {
  const error = osSingleIndexNameError(name)
  if (error) throw new Error(error)
}
