// Is this the plan of a statement whose values are left open? Its placeholders are part of the text. In a
// message that can carry values, the server would ask for those, so the text has to go as a simple query. That
// may hold several statements, which is why one with any semicolon before its end does not pass.

export function asksForGenericPlan(sql: string): boolean {
  const statement = sql.trimEnd().replace(/;$/, '')
  const options = /^\s*explain\s*\(([^()]*)\)/i.exec(statement)?.[1] ?? ''
  return /\bgeneric_plan\b/i.test(options) && !statement.includes(';')
}
