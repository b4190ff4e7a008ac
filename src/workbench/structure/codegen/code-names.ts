// Names of a database as names in a program, where not every character is allowed, nor every word.

/** The name of a type: order-items becomes OrderItems. */
export function pascal(table: string): string {
  return table.replace(/(^|[_\W])(\w)/g, (_, _separator, next: string) => next.toUpperCase())
}

/** The property name of a TypeScript object, quoted where it must be. */
export function tsKey(name: string): string {
  return /^[\p{ID_Start}$_][\p{ID_Continue}$]*$/u.test(name) ? name : singleQuotedJs(name)
}

export function singleQuotedJs(text: string): string {
  const inner = JSON.stringify(text).slice(1, -1).replaceAll('\\"', '"').replaceAll("'", "\\'")
  return `'${inner}'`
}

export function tsIdentifier(name: string): string {
  return identifier(name, /[^\p{ID_Continue}$]/gu)
}

const PYTHON_WORDS = words(`
  False None True and as assert async await break class continue def del elif else except finally for from
  global if import in is lambda nonlocal not or pass raise return try while with yield`)
// A column of this name would hide what the columns after it need, or what the base class keeps there.
const TAKEN_IN_MODELS = words('int float bool str datetime mapped_column metadata registry')

export function pythonIdentifier(name: string): string {
  const safe = identifier(name, /[^\p{ID_Continue}]/gu)
  return PYTHON_WORDS.has(safe) || TAKEN_IN_MODELS.has(safe) ? `${safe}_` : safe
}

/** Prisma takes only ASCII, and a letter first. */
export function prismaIdentifier(name: string): string {
  const safe = name.replace(/\W/g, '_')
  return /^[A-Za-z]/.test(safe) ? safe : `x${safe}`
}

/** Each name as an identifier of its own: two may differ only in what is not allowed. */
export function uniqueIdentifiers(
  names: readonly string[],
  identifierFor: (name: string) => string,
): string[] {
  const taken = new Set<string>()
  return names.map((name) => {
    const wanted = identifierFor(name)
    let found = wanted
    for (let count = 2; taken.has(found); count++) found = `${wanted}_${count}`
    taken.add(found)
    return found
  })
}

function identifier(name: string, forbidden: RegExp): string {
  const safe = name.replace(forbidden, '_')
  return /^\p{ID_Start}|^[$_]/u.test(safe) ? safe : `_${safe}`
}

function words(list: string): ReadonlySet<string> {
  return new Set(list.trim().split(/\s+/))
}
