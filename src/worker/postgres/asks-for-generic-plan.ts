// Whether a statement is an EXPLAIN (GENERIC_PLAN), which leaves its placeholders open. The extended
// protocol would ask for their values, so the text is sent as a simple query. That could hold several
// statements, which is why any semicolon before the end is refused.

export function asksForGenericPlan(sql: string): boolean {
  const statement = sql.trimEnd().replace(/;$/, '')
  const options = /^\s*explain\s*\(([^()]*)\)/i.exec(statement)?.[1] ?? ''
  return /\bgeneric_plan\b/i.test(options) && !statement.includes(';')
}
