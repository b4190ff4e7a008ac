// May a shared connection run its startup SQL? It runs with the user's own rights as soon as they connect, and
// any commit can change it. So the user reads it first, once for each text. Plain settings need no question.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { splitSqlStatements } from '../../shared/sql/split-statements'
import { codeStart } from '../../shared/sql/sql-reading'
import type { ProfileSecrets } from './profile-passwords'
import { sha1 } from './text-file'

type Startup = Pick<ConnectionConfig, 'id' | 'engine' | 'bootstrapSql'>

const acceptedKey = (id: string) => `${id}:startup-sql`

/** Returns the SQL that the user still has to accept. `written` is as in the file, without values of this machine. */
export function unacceptedStartupSql(
  secrets: ProfileSecrets,
  { id, engine, bootstrapSql = '' }: Startup,
  written = '',
): string | undefined {
  if (engine !== 'postgres') return undefined // no other engine runs it
  // A value of this machine may be a secret, which the SQL would send to the server. And settings can change
  // where the server sees a string end, though not in plain letters.
  const isPlain = !written.includes('${') && !/[^\t\n\r -[\]-~]/.test(bootstrapSql)
  if (isPlain && splitSqlStatements(bootstrapSql).every(isSetting)) return undefined
  const isAccepted =
    secrets.hasSecret(acceptedKey(id)) && secrets.getSecret(acceptedKey(id)) === sha1(bootstrapSql)
  return isAccepted ? undefined : bootstrapSql
}

function isSetting(statement: string): boolean {
  const code = statement.slice(codeStart(statement))
  return /^set\s/i.test(code) && (SETS_ONE_TEXT.test(code) || !mayHideServer(code))
}

/**
 * With `search_path = theirs, pg_catalog`, a `now()` of that schema takes the place of the server's. So what
 * stands behind a comma has to be a plain value, and another one.
 */
function mayHideServer(code: string): boolean {
  const [, ...behindComma] = code.split(',')
  return behindComma.some((value) => !PLAIN_VALUE.test(value) || /pg_catalog/i.test(value))
}

const SETS_ONE_TEXT = /^set\s+(?:(?:session|local)\s+)?[\w.]+\s*(?:=|\sto\s)\s*'[^']*'\s*$/i
const PLAIN_VALUE = /^\s*(?:[\w$.+-]+|"[^"]*"|'[^']*')\s*$/

export function acceptStartupSql(secrets: ProfileSecrets, id: string, sql: string): void {
  secrets.putSecret(acceptedKey(id), sha1(sql))
}
