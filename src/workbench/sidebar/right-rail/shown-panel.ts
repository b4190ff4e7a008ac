// Which panel does the rail show? What an engine does not have gives way to the details, and is there again
// with the next connection that has it.

import type { ConnectionEngine } from '../../../shared/connections/connection-config'
import { engineCaps } from '../../../shared/engines/engine-caps'
import type { RightPanelMode } from '../../store/ui-slice'

export function shownPanel(
  mode: RightPanelMode,
  engine: ConnectionEngine | undefined,
): RightPanelMode {
  const caps = engineCaps(engine)
  const isThere = { details: true, ai: true, query: caps.sql, role: caps.roles, rls: caps.pgExtras }
  return isThere[mode] ? mode : 'details'
}
