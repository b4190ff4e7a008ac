// The statement with which the page sets the role of a PostgreSQL session. The processes on its way recognise
// it, since only they can repeat it before any other statement once the server has forgotten the role.

import { doubleQuoted } from './double-quoted'

/** Null is the role that the session logged in with. */
export function setRoleSql(role: string | null): string {
  return role === null ? 'RESET ROLE' : `SET ROLE ${doubleQuoted(role)}`
}

export function isSetRoleSql(sql: string): boolean {
  return SET_ROLE.test(sql)
}

/** The role that the statement takes. Undefined for the one that the session logged in with. */
export function roleOf(setRoleSql: string): string | undefined {
  return SET_ROLE.exec(setRoleSql)?.[1]?.replaceAll('""', '"')
}

const SET_ROLE = /^(?:RESET ROLE|SET ROLE "((?:[^"]|"")+)")$/
