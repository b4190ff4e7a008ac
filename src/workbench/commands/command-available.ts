// May this command run now? The same answer serves keys, the application menu, the palette and buttons.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { isDataFileSession } from '../../shared/data-files/is-data-file-session'
import type { CommandId } from '../../shared/keymap/command-id'
import { engineCaps, type EngineCaps } from '../../shared/engines/engine-caps'
import { useSession } from '../store/use-session'

// What a command needs of the open connection's engine; 'connection' means any engine will do.
const NEEDS: Readonly<Partial<Record<CommandId, keyof EngineCaps | 'connection'>>> = {
  refresh: 'connection',
  toggleRightSidebar: 'connection',
  disconnect: 'connection',
  closeTab: 'connection',
  nextTab: 'connection',
  prevTab: 'connection',

  runQuery: 'sql',
  runQueryAll: 'sql',
  cancelQuery: 'sql',
  history: 'sql',
  newTab: 'sql',
  toggleEditor: 'sql',
  formatSql: 'sql',
  askAi: 'sql',
  codegen: 'sql',
  notebook: 'sql',
  compareResults: 'sql',
  splitPane: 'sql',
  closePane: 'sql',
  nextPane: 'sql',
  prevPane: 'sql',
  exportCsv: 'sql',
  exportJson: 'sql',
  commitEdits: 'sql',
  saveFileAs: 'sql',
  openFile: 'sql',
  wordWrap: 'sql',
  fontBigger: 'sql',
  fontSmaller: 'sql',
  fontReset: 'sql',

  toggleEditMode: 'rowEdits',
  newTable: 'structureEditor',
  newView: 'structureEditor',
  importData: 'structureEditor',
  safeRun: 'safeRun',
  monitor: 'activity',
  backup: 'pgBackup',
  restore: 'pgBackup',
  roles: 'roles',
  erDiagram: 'er',
  pgListen: 'pgExtras',
  dbSearch: 'pgExtras',
  schemaDiff: 'pgExtras',
  checkMigration: 'pgExtras',
  sqliteBackup: 'fileBackup',
}

const NEEDS_OWN_SESSION: readonly CommandId[] = ['backup', 'restore', 'pgListen']
const WRITES: readonly CommandId[] = ['newTable', 'newView', 'importData', 'toggleEditMode']

export function commandAvailable(
  id: CommandId,
  engine: ConnectionEngine | undefined,
  connected: boolean,
): boolean {
  if (id === 'redisKeyspace') return connected && engine === 'redis'
  if (id === 'attachPostgres') {
    const { activeConfig } = useSession.getState()
    return connected && activeConfig !== null && isDataFileSession(activeConfig)
  }
  if (WRITES.includes(id) && useSession.getState().activeConfig?.readOnly) return false
  if (NEEDS_OWN_SESSION.includes(id) && useSession.getState().pooling === 'transaction')
    return false
  const need = NEEDS[id]
  if (need === undefined) return true
  if (!connected) return false
  return need === 'connection' || (engine !== undefined && engineCaps(engine)[need])
}

/** Of the live connection; undefined without one. */
export function engineOf(): ConnectionEngine | undefined {
  const { connectionState, activeConfig } = useSession.getState()
  return connectionState === 'connected' ? (activeConfig?.engine ?? 'postgres') : undefined
}
