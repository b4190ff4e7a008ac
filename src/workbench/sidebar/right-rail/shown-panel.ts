// Which panel does the rail show? If the engine lacks the chosen one, the details take its place until a
// connection with that panel is opened.

import type { ConnectionEngine } from '../../../shared/connections/connection-config'
import type { Pooling } from '../../../shared/connections/pooling'
import { engineCaps } from '../../../shared/engines/engine-caps'
import type { RightPanelMode } from '../../store/session/ui'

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
