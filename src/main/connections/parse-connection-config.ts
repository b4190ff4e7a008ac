// A connection as the page sends it, once it is known to be one and to name no file that the user has
// not chosen.

import { ConnectionConfig } from '../../shared/connections/connection-config'
import { opensFile } from '../../shared/engines/engine-facts'
import { withoutLoginInHost } from '../../shared/redis/split-sentinel-login'
import type { Vault } from '../store/store'
import type { ConnectionServices } from './connection-services'

export async function parseConnectionConfig(
  sent: unknown,
  vault: Pick<Vault, 'listConnections'>,
  connections: Pick<ConnectionServices, 'assertFilesChosen'>,
): Promise<ConnectionConfig> {
  const parsed = ConnectionConfig.safeParse(sent)
  if (!parsed.success) {
    const [problem] = parsed.error.issues
    const field = problem?.path.join('.') || 'connection'
    throw new Error(`Invalid ${field}: ${problem?.message || 'check the connection details'}`)
  }
  const config = withoutLoginInHost(withoutAttachments(parsed.data))
  if (!opensFile(config.engine)) return config
  const saved = vault
    .listConnections()
    .find(({ id, engine }) => id === config.id && engine === config.engine)
  await connections.assertFilesChosen(config, saved?.database)
  return config
}

// Attachments carry passwords, so only the application itself fills them in.
function withoutAttachments(config: ConnectionConfig): ConnectionConfig {
  if (!config.duckdb) return config
  const { attach: _, ...duckdb } = config.duckdb
  return { ...config, duckdb }
}
