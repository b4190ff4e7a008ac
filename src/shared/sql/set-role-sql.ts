// The statement with which the page gives a PostgreSQL session a role. The processes on its way know it
// again, since only they can repeat it before any other statement once the server has forgotten the role.

import { doubleQuoted } from './double-quoted'

/** Null is the role that the session logged in with. */
export function setRoleSql(role: string | null): string {
  return role === null ? 'RESET ROLE' : `SET ROLE ${doubleQuoted(role)}`
}

export function isSetRoleSql(sql: string): boolean {
  return /^(?:RESET ROLE|SET ROLE "(?:[^"]|"")+")$/.test(sql)
}
