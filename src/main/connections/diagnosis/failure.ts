// What is known about a failed connect, and what a diagnosis makes of it.

import type { ConnectDiagnosisSchema } from '../../../shared/connections/connect-test'
import type {
  ConnectionConfig,
  ConnectionEngine,
} from '../../../shared/connections/connection-config'
import type { ConnectionSshConfig } from '../../../shared/connections/connection-ssh-config'
import type { ErrorInfoSchema } from '../../../shared/errors/error-info'

export interface Failure {
  readonly config: ConnectionConfig
  readonly ssh: ConnectionSshConfig | undefined
  readonly info: ErrorInfoSchema
  readonly message: string
  /** Of the socket, of TLS, or of our own; also where only the message told it. */
  readonly code: string | undefined
  /** Why the far side of the tunnel refused the connection. */
  readonly forwardError: string | undefined
  /** How far a test has come before: the port accepted a connection, or TLS is up. */
  readonly reached: 'tcp' | 'tls' | undefined
}

export type Diagnosis = Omit<ConnectDiagnosisSchema, 'raw'>

interface EngineFacts {
  readonly label: string
  readonly port?: number
  readonly tlsPort?: number // where it is another one
  /** TLS from the first byte: whoever expects the other thing cannot say so. */
  readonly startsWithTls?: boolean
}

export const ENGINES: Record<ConnectionEngine, EngineFacts> = {
  postgres: { label: 'PostgreSQL', port: 5432 },
  mysql: { label: 'MySQL', port: 3306 },
  redis: { label: 'Redis', port: 6379, startsWithTls: true },
  clickhouse: { label: 'ClickHouse', port: 8123, tlsPort: 8443, startsWithTls: true },
  opensearch: { label: 'OpenSearch', port: 9200, startsWithTls: true },
  sqlite: { label: 'SQLite' },
  duckdb: { label: 'DuckDB' },
}

export function addressOf({ host, port }: Pick<ConnectionConfig, 'host' | 'port'>): string {
  return `“${host}:${port}”`
}

/** For a list of fixes of which some only apply at times. */
export function fixes(...sentences: (string | false | undefined)[]): string[] {
  return sentences.filter((sentence) => typeof sentence === 'string')
}

/** What else often gets pasted into the host field. */
export function typingSlip(host: string): string | undefined {
  if (/\s/.test(host)) return 'Remove the blank in the host; it may stand at its end.'
  if (/[/@]/.test(host)) return 'Enter the name alone, without “https://” and without a path.'
  return /:\d+$/.test(host) ? 'Enter the port in its own field.' : undefined
}
