// Takes out of a text what an outside AI client must not learn of a connection. Database errors name hosts,
// accounts and files.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import type { ConnectionSshConfig } from '../../../shared/connections/connection-ssh-config'
import { beginningOf } from '../../../shared/redaction/beginning-of'
import { hideRowValues } from '../../../shared/redaction/hide-row-values'

const SHORTEST_VALUE = 3 // a shorter one would be found in every other word
const PATH = /(?:[a-z]:)?(?:[\\/][\w .@~+()-]+){2,}[\\/]?/gi

export function scrubForClient(text: string, knownValues: readonly string[]): string {
  // A value that is part of another one must not tear it apart.
  const longestFirst = [...knownValues].sort((a, b) => b.length - a.length)
  const unknown = longestFirst.reduce((scrubbed, value) => scrubbed.replaceAll(value, '…'), text)
  return hideRowValues(beginningOf(unknown)).replace(PATH, '…')
}

export function knownValuesOf(
  connections: readonly ConnectionConfig[],
  ssh: ConnectionSshConfig | null,
): string[] {
  const values = connections.flatMap(({ password, host, user, database, tls, duckdb }) => [
    ...[password, host, user, /[\\/]/.test(database) ? database : ''],
    ...[tls?.caFile, tls?.certFile, tls?.keyFile],
    ...(duckdb?.files ?? []),
  ])
  if (ssh) {
    values.push(
      ssh.host,
      ssh.user,
      ssh.password,
      ssh.privateKey,
      ssh.passphrase,
      ssh.privateKeyPath,
    )
  }
  return values.filter((value) => value !== undefined && value.length >= SHORTEST_VALUE) as string[]
}
