// Is there a health screen for this engine? The icon rail and the top bar lead to the same one.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { healthScreens } from '../health/health-screens'

export function offersHealth(engine: ConnectionEngine = 'postgres'): boolean {
  return healthScreens[engine] !== undefined
}
