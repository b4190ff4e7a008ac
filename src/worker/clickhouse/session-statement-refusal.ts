// Which statements change nothing but the session? Each statement here is a request with a session of its own, so
// the server reports success, and the next one runs as if nothing had been said.

import { sqlSkeleton } from '../../shared/sql/sql-skeleton'

const START = 'Every statement has a ClickHouse session of its own, so '

/** Returns the refusal that the user reads; undefined for a statement that may run. */
export function sessionStatementRefusal(statement: string): string | undefined {
  const code = sqlSkeleton(statement, 'clickhouse')
  if (/^use\b/.test(code)) {
    return `${START}USE would have no effect. Choose the database in the connection's settings, or write database.table.`
  }
  if (/^set role\b/.test(code)) {
    return `${START}SET ROLE would have no effect. Use SET DEFAULT ROLE, or connect as another user.`
  }
  if (/^set\b(?! default role\b)/.test(code)) {
    return `${START}SET would have no effect. Write SETTINGS name = value at the end of the statement that needs it.`
  }
  if (/^(?:create|create or replace|replace) temporary\b/.test(code)) {
    return `${START}a temporary table would be gone at once. Use a table with ENGINE = Memory and drop it afterwards.`
  }
  return undefined
}
