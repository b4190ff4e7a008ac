import { sameTarget } from '../../../shared/recovery/same-target'
import type { Session } from '../session/session'

export const NOT_SENT = 'Another connection is being opened, so this was not sent.'

/**
 * Whether another connection is being opened. The application would keep a request until then, and send it
 * there. A lost connection that is opened again is no other.
 */
export function opensAnother({
  activeConfig,
  connectionState,
  tried,
}: Pick<Session, 'activeConfig' | 'connectionState' | 'tried'>): boolean {
  if (connectionState !== 'connecting' || !activeConfig) return false
  return tried?.id !== activeConfig.id || !sameTarget(tried.target, activeConfig)
}
