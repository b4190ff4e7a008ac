// What the session knows of the saved connections.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'

export interface SavedConnectionsSlice {
  savedConnections: readonly ConnectionConfig[] // most recently updated first

  loadSavedConnections(): Promise<void>
  saveConnectionOnly(config: ConnectionConfig): Promise<void>
  duplicateSaved(id: string): Promise<ConnectionConfig>
  deleteSaved(id: string): Promise<void>
  editConnection(id: string): Promise<void>
}
