// Does a statement call a stored function, itself or through the views that it reads? Names are compared
// without their database: a wrong yes only costs time, a wrong no lets a kill undo what the function wrote.

import type { Row } from '../../shared/results/query-result'

type Ask = (sql: string, params?: string[]) => Promise<Row[]>

const FUNCTIONS_SQL =
  "SELECT DISTINCT ROUTINE_NAME FROM information_schema.ROUTINES WHERE ROUTINE_TYPE = 'FUNCTION'"

// The server's own views only read, and have names as common as "session" and "version".
const VIEWS_SQL = `SELECT TABLE_NAME, VIEW_DEFINITION FROM information_schema.VIEWS
  WHERE TABLE_SCHEMA <> 'sys' AND LOCATE(LOWER(CONVERT(TABLE_NAME USING utf8mb4)), $1) > 0`

const CALL = /^[`"]?\s*\(/
const END_OF_NAME = /^(?![\w$])/

export async function callsStoredFunction(sql: string, ask: Ask): Promise<boolean> {
  const definitions = await viewDefinitions(sql, ask)
  // In a definition the server quotes the name of a stored function, and never that of a built-in one.
  if (definitions.some((definition) => definition.includes('`('))) return true
  // Without the right SHOW VIEW a definition is empty, and may call any function.
  const isHidden = definitions.includes('')
  if (!isHidden && !sql.includes('(')) return false
  const functions = await ask(FUNCTIONS_SQL)
  const text = comparable(sql)
  return functions.some(([name]) => isHidden || mentions(text, String(name), CALL))
}

/** Reads the definitions of the views that the statement names, and of the views that these use. */
async function viewDefinitions(sql: string, ask: Ask): Promise<string[]> {
  const found = new Set<string>()
  let unread = [sql]
  while (unread.length > 0) {
    const text = comparable(unread.join(' '))
    unread = (await ask(VIEWS_SQL, [text]))
      .filter(([name]) => mentions(text, String(name), END_OF_NAME))
      .map(([, definition]) => String(definition ?? ''))
      .filter((definition) => !found.has(definition))
    for (const definition of unread) found.add(definition)
  }
  return [...found]
}

function comparable(sql: string): string {
  return sql.replaceAll('``', '`').toLowerCase()
}

function mentions(text: string, name: string, followedBy: RegExp): boolean {
  const between = text.split(name.toLowerCase())
  return between
    .slice(0, -1)
    .some(
      (before, index) => !/[\w$]/.test(before.slice(-1)) && followedBy.test(between[index + 1]!),
    )
}
