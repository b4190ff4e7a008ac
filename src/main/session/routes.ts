// How a statement comes to something that it doesn't name itself: through a routine, a view or a trigger.

/** The name of a routine or a view, or of a table whose triggers run when it is changed. */
export interface Route {
  readonly name: string
  readonly onChange: boolean
  /** Where MySQL has it. Another database may have one of the same name. */
  readonly database?: string | undefined
}

/** Before the name of what a session holds, such as a temporary table. */
export const HELD = 'held '

/** Whether a text in small letters names it. `current`: the database in which that runs. */
export function namesRoute(
  { name, database }: Pick<Route, 'name' | 'database'>,
  text: string,
  current: string | undefined,
): boolean {
  const isPart = (character = '') => /[\w$@\u0080-\uffff]/.test(character)
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    if (isPart(text[at - 1]) || isPart(text[at + name.length])) continue
    const [, quoted, plain] = QUALIFIER.exec(text.slice(Math.max(0, at - LONGEST_NAME), at)) ?? []
    const named = quoted ?? plain ?? current?.toLowerCase()
    if (database === undefined || named === undefined || named === database) return true
  }
  return false
}

const LONGEST_NAME = 100 // with its quotes and blanks
const QUALIFIER = /(?:[`"]([^`"]{1,64})[`"]|([\w$\u0080-\uffff]{1,64})) ?\. ?[`"]?$/

export function variableName(variable: string): string {
  return variable.replace(/[`"]/g, '')
}
