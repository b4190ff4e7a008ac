// Which panel does the rail show? What an engine does not have gives way to the details, and is there again
// with the next connection that has it.

import type { ConnectionEngine } from '../../../shared/connections/connection-config'
import type { Pooling } from '../../../shared/connections/pooling'
import { engineCaps } from '../../../shared/engines/engine-caps'
import type { RightPanelMode } from '../../store/ui-slice'

export function shownPanel(
  mode: RightPanelMode,
  engine: ConnectionEngine | undefined,
  pooling: Pooling | null = null,
): RightPanelMode {
  const caps = engineCaps(engine)
  const role = caps.roles && pooling !== 'transaction'
  const isThere = { details: true, ai: true, query: caps.sql, role, rls: caps.pgExtras }
  return isThere[mode] ? mode : 'details'
}
