// What is an engine called, where does it usually listen, and is it a file? What it can do stands in
// `engine-caps.ts`.

import type { ConnectionEngine } from '../connections/connection-config'

interface EngineFacts {
  readonly label: string
  readonly port: number // files have none, but a connection needs one
  readonly tlsPort?: number // where it is another one
  /** An encrypted connection uses TLS from its first byte, so neither side can say that it expected the other kind. */
  readonly startsWithTls?: boolean
  readonly isFile?: boolean
}

// In the order in which the connection form offers them.
const engines = {
  postgres: { label: 'PostgreSQL', port: 5432 },
  mysql: { label: 'MySQL', port: 3306 },
  sqlite: { label: 'SQLite', port: 1, isFile: true },
  duckdb: { label: 'DuckDB', port: 1, isFile: true },
  clickhouse: { label: 'ClickHouse', port: 8123, tlsPort: 8443, startsWithTls: true },
  redis: { label: 'Redis', port: 6379, startsWithTls: true },
  opensearch: { label: 'OpenSearch', port: 9200, startsWithTls: true },
} as const satisfies Record<ConnectionEngine, EngineFacts>

export const ENGINES: Readonly<Record<ConnectionEngine, EngineFacts>> = engines

export const allEngines = Object.keys(engines) as readonly ConnectionEngine[]

type FileEngine = {
  [Engine in ConnectionEngine]: (typeof engines)[Engine] extends { isFile: true } ? Engine : never
}[ConnectionEngine]

/** Whether client and server agree on TLS after the first words, so that a client can go on without it. */
export function agreesOnTls(engine: ConnectionEngine): boolean {
  return !opensFile(engine) && !ENGINES[engine].startsWithTls
}

/** Whether a connection opens a file by itself, without a server. */
export function opensFile(engine: ConnectionEngine): engine is FileEngine {
  return ENGINES[engine].isFile === true
}
