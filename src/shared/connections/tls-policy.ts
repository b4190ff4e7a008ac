// What the TLS settings of a connection mean. Every driver and every process asks here, so that no two
// of them check a server's certificate differently.

import { errorWithCode } from '../errors/error-code'
import type { ConnectionConfig, ConnectionTls, TlsMode } from './connection-config'

export interface ResolvedTls {
  readonly mode: Exclude<TlsMode, 'disable' | 'insecure'>
  readonly ca?: string
  readonly cert?: string
  readonly key?: string
  readonly servername?: string
}

// As Node's tls.connect takes them.
export interface TlsClientOptions {
  rejectUnauthorized: boolean // false: neither the certificate nor its name is checked
  checkServerIdentity?: () => undefined // present only where any name is accepted
  ca?: string // without it the default roots are trusted
  cert?: string
  key?: string
  servername?: string
}

type TlsSettings = Pick<ConnectionConfig, 'ssl' | 'tls'>

export function effectiveTlsMode({ ssl, tls }: TlsSettings): Exclude<TlsMode, 'insecure'> {
  if (!ssl) return 'disable'
  const mode = tls?.mode ?? 'verify-full'
  return mode === 'insecure' ? 'require' : mode
}

export function isUnverifiedTlsMode(mode: TlsMode | undefined): boolean {
  return mode === 'prefer' || mode === 'require' || mode === 'insecure'
}

/** Undefined when TLS is off. */
export function resolveTls(connection: TlsSettings): ResolvedTls | undefined {
  const mode = effectiveTlsMode(connection)
  if (mode === 'disable') return undefined
  const { ca, cert, key, servername } = connection.tls ?? {}
  return {
    mode,
    ...(isFilled(ca) && { ca }),
    ...(isFilled(cert) && { cert }),
    ...(isFilled(key) && { key }),
    ...(isFilled(servername) && { servername }),
  }
}

/** Throws when a production connection would not check the server's certificate. */
export function assertTlsAllowedForTag(
  tls: ResolvedTls | undefined,
  tag: string | undefined,
): void {
  if (tag !== 'prod' || !isUnverifiedTlsMode(tls?.mode)) return
  throw errorWithCode(
    'TLS_MODE_REFUSED',
    `TLS mode "${tls?.mode}" does not verify the server certificate, which is not allowed for ` +
      'production-tagged connections. Use verify-full or verify-ca (with a CA file if needed), or ' +
      'change the environment tag.',
  )
}

/** Undefined when TLS is off: the driver then connects in plain text. */
export function buildTlsClientOptions(
  connection: TlsSettings & Pick<ConnectionConfig, 'host'>,
): TlsClientOptions | undefined {
  const tls = resolveTls(connection)
  if (!tls) return undefined
  const { mode, ...given } = tls
  switch (mode) {
    case 'prefer':
    case 'require':
      return { ...given, rejectUnauthorized: false }
    case 'verify-ca':
      return { ...given, rejectUnauthorized: true, checkServerIdentity: () => undefined }
    case 'verify-full':
      return { servername: connection.host, ...given, rejectUnauthorized: true }
  }
}

/** Sets the host's real name for the certificate check, since a connection through a tunnel goes to its local end. */
export function withTunnelServername<Connection extends TlsSettings>(
  connection: Connection,
  tunnelledHost: string,
): Connection {
  const tls: ConnectionTls = connection.tls ?? { mode: 'verify-full' }
  if (!connection.ssl || isFilled(tls.servername)) return connection
  return { ...connection, tls: { ...tls, servername: tunnelledHost } }
}

export function insecureTlsWarning(host: string): string {
  return `[ketrel] TLS certificate verification disabled for ${host}`
}

function isFilled(text: string | undefined): text is string {
  return text !== undefined && text.trim() !== ''
}
