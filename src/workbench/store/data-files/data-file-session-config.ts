// The connection that opens data files in DuckDB, each as a table.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { baseName, dataFileKind } from '../../../shared/data-files/data-file-kind'
import { DATA_FILE_SESSION_PREFIX } from '../../../shared/data-files/is-data-file-session'

/** The first DuckDB database among the files is opened itself; the others become tables in it. */
export function dataFileSessionConfig(
  paths: readonly string[],
  attachConnectionIds: readonly string[] = [],
): ConnectionConfig {
  const database = paths.find((path) => dataFileKind(path) === 'duckdb')
  const files = paths.filter((path) => path !== database)
  const mainName = baseName(database ?? paths[0] ?? '')
  const others = paths.length > 1 ? ` +${paths.length - 1}` : ''
  return {
    id: dataFileSessionId(paths, attachConnectionIds),
    name: `${mainName}${others}` || 'Data files',
    engine: 'duckdb',
    host: 'local',
    port: 1,
    database: database ?? ':memory:',
    user: '',
    password: '',
    ssl: false,
    readOnly: false,
    duckdb: {
      files,
      ...(attachConnectionIds.length > 0 && { attachConnectionIds: [...attachConnectionIds] }),
    },
  }
}

export function sqliteConfig(path: string): ConnectionConfig {
  return {
    id: crypto.randomUUID(),
    name: baseName(path),
    engine: 'sqlite',
    database: path,
    host: 'local',
    port: 1,
    user: '',
    password: '',
    ssl: false,
    readOnly: false,
  }
}

/**
 * The id of the session. The same files and attachments have the same id in any order, so that
 * their tabs are found again.
 */
export function dataFileSessionId(
  paths: readonly string[],
  attachConnectionIds: readonly string[] = [],
): string {
  const lines = (items: readonly string[]) => [...items].sort().join('\n')
  const text = `${lines(paths)}\0${lines(attachConnectionIds)}`
  let hash = 5381
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 33) ^ text.charCodeAt(i)) >>> 0
  return DATA_FILE_SESSION_PREFIX + hash.toString(36)
}
