// Is there a health screen for this engine? The icon rail and the top bar lead to the same one.

import type { ConnectionEngine } from '../../shared/connections/connection-config'

/** Those whose screen stands in `MainCanvas`. */
const engines: readonly ConnectionEngine[] = []

export function offersHealth(engine: ConnectionEngine = 'postgres'): boolean {
  return engines.includes(engine)
}
