// Attaches a saved PostgreSQL connection to a DuckDB session, for reading.

import type { DuckdbAttach } from '../../shared/connections/connection-config'
import { DUCKDB } from '../../shared/engines/sql-dialect'
import { singleQuoted } from '../../shared/engines/text-literals'
import { duckdbError, friendlyError } from './duckdb-error'

const CONNECT_TIMEOUT_SECONDS = 10

/** The password goes into a secret that lives in memory, never into the connection text. */
export async function attachPostgres(
  run: (sql: string) => Promise<unknown>,
  attachment: DuckdbAttach,
): Promise<void> {
  const { alias, host, port, database, user, password, sslmode, sslrootcert } = attachment
  const secret = DUCKDB.quoteIdent(`ketrel_secret_${alias}`)
  const options = [
    `connect_timeout=${CONNECT_TIMEOUT_SECONDS}`,
    ...(sslmode ? [`sslmode=${sslmode}`] : []),
    ...(sslrootcert ? [`sslrootcert=${libpqValue(sslrootcert)}`] : []),
  ].join(' ')
  try {
    await run(
      `CREATE TEMPORARY SECRET ${secret} (TYPE postgres, HOST ${singleQuoted(host)}, PORT ${port}, ` +
        `DATABASE ${singleQuoted(database)}, USER ${singleQuoted(user)}, ` +
        `PASSWORD ${singleQuoted(password)})`,
    )
    await run(
      `ATTACH ${singleQuoted(options)} AS ${DUCKDB.quoteIdent(alias)} ` +
        `(TYPE postgres, SECRET ${secret}, READ_ONLY)`,
    )
  } catch (error) {
    // Passed on, the original error would carry the password into the log.
    throw duckdbError(
      `Could not attach Postgres as ${alias}: ${withoutPassword(friendlyError(error), password)}`,
    )
  }
}

function withoutPassword(message: string, password: string): string {
  const [text = ''] = message.split(/(?<!\n)\n+LINE \d+:/) // where DuckDB repeats a part of the statement
  const forms = [singleQuoted(password).slice(1, -1), password].filter((form) => form !== '')
  return forms.reduce((hidden, form) => hidden.replaceAll(form, '(hidden)'), text)
}

function libpqValue(value: string): string {
  return /^[\w./:-]+$/.test(value) ? value : `'${value.replace(/[\\']/g, '\\$&')}'`
}
