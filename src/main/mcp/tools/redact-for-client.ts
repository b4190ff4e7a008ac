// Takes out of a text what an outside AI client must not learn of a connection. Database errors name hosts,
// accounts and files.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import type { ConnectionSshConfig } from '../../../shared/connections/connection-ssh-config'
import { errorForModel } from '../../../shared/redaction/error-for-model'

const SHORTEST_VALUE = 3 // a shorter one would be found in every other word
const PATH = /(?:[a-z]:)?(?:[\\/][\w .@~+()-]+){2,}[\\/]?/gi

export interface KnownValues {
  readonly logins: readonly string[] // part of many words, such as "ops" of "ops_hour"
  readonly others: readonly string[] // hidden wherever they stand
}

/** `released` are the texts that an error may quote, since the client has them. */
export function redactForClient(
  text: string,
  { logins, others }: KnownValues,
  released: readonly string[],
): string {
  const withoutOthers = longestFirst(others).reduce(
    (redacted, value) => redacted.replaceAll(value, '…'),
    text,
  )
  const unknown = longestFirst(logins).reduce(replaceWord, withoutOthers)
  return errorForModel(unknown, released).replace(PATH, '…')
}

/** A value that is part of another one must not tear it apart. */
function longestFirst(values: readonly string[]): string[] {
  return [...values].sort((a, b) => b.length - a.length)
}

function replaceWord(text: string, word: string): string {
  const [first = '', ...others] = text.split(word)
  return others.reduce((before, after) => {
    const isPart = /[\p{L}\p{N}_]/u.test(`${before.slice(-1)} ${after.slice(0, 1)}`)
    return before + (isPart ? word : '…') + after
  }, first)
}

export function knownValuesOf(
  connections: readonly ConnectionConfig[],
  ssh: ConnectionSshConfig | null,
): KnownValues {
  const others = connections.flatMap(({ password, host, database, tls, duckdb }) => [
    ...[password, host, /[\\/]/.test(database) ? database : ''],
    ...[tls?.caFile, tls?.certFile, tls?.keyFile],
    ...(duckdb?.files ?? []),
  ])
  if (ssh) {
    others.push(ssh.host, ssh.password, ssh.privateKey, ssh.passphrase, ssh.privateKeyPath)
  }
  return {
    logins: longEnough([...connections.map(({ user }) => user), ssh?.user]),
    others: longEnough(others),
  }
}

function longEnough(values: readonly (string | undefined)[]): string[] {
  return values.filter((value) => value !== undefined && value.length >= SHORTEST_VALUE) as string[]
}
