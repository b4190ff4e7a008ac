import type { ConnectionEngine } from '../../../shared/connections/connection-config'
import type { TabKind } from '../../store/session/workbench-tab'

/** The hint in the empty details panel: how to get a row shown there. */
export function emptyHint(
  engine: ConnectionEngine,
  tabKind: TabKind | undefined,
  hasResult: boolean,
): string {
  if (engine === 'redis') {
    return 'Select an element of a hash, list, set, sorted set or stream to see it here.'
  }
  if (engine === 'opensearch') {
    return 'Select a document, hit or mapping row to see its fields here.'
  }
  return tabKind === 'sql' && !hasResult
    ? 'Run a query, then select a cell to inspect its row here.'
    : 'Select a cell in the grid — or press Enter on one — to inspect its row here.'
}
