// May a name reach the command line of a coding agent? One that begins with a dash would be read as an option.

export function isSafeModelName(name: string): boolean {
  return /^[A-Za-z0-9][\w.:@/[\]-]{0,127}$/.test(name)
}

/** The id of a choice, such as a reasoning level. */
export function isSafeOptionId(id: string): boolean {
  return /^[a-z][a-z0-9_-]{0,31}$/.test(id)
}
