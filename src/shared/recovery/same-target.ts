// Do two connections lead to the same database? Whoever kept something for one must ask here before it is used
// on the other: a connection that was edited keeps its id, so the id alone does not say.

import type { OpenSearchOptions } from '../connections/connection-config'
import { isSameTunnel, type SshAddress } from '../settings/settings-secrets'
import type { SnapshotTarget } from './recovery-journal'

export interface ConnectionTarget extends Omit<SnapshotTarget, 'tunnel'> {
  readonly tunnel: SshAddress | null // "localhost" behind another SSH server is another machine
  readonly opensearch?: Pick<OpenSearchOptions, 'pathPrefix'> | undefined
}

export function sameTarget(one: ConnectionTarget, other: ConnectionTarget): boolean {
  const fields = ['engine', 'host', 'port', 'database', 'user'] as const
  return (
    fields.every((field) => one[field] === other[field]) &&
    isSameTunnel(one.tunnel, other.tunnel) &&
    one.opensearch?.pathPrefix === other.opensearch?.pathPrefix
  )
}

type SavedTarget = ConnectionTarget & { readonly id: string }

/** Whether they are also the same connection, with its own tag, access rights and notes. */
export function sameConnection(
  one: SavedTarget | null | undefined,
  other: SavedTarget | null | undefined,
): boolean {
  return !!one && !!other && one.id === other.id && sameTarget(one, other)
}

/** Returns the connection with the SSH server that it goes through, which is kept in the settings. */
export function withTunnel<Config extends { readonly id: string }>(
  config: Config,
  { connectionSsh }: { readonly connectionSsh: Readonly<Record<string, SshAddress>> },
): Config & { readonly tunnel: SshAddress | null } {
  const ssh = Object.hasOwn(connectionSsh, config.id) ? connectionSsh[config.id] : undefined
  return { ...config, tunnel: ssh ? { host: ssh.host, port: ssh.port, user: ssh.user } : null }
}
