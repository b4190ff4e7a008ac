// May this command run now? The same answer serves keys, the application menu, the palette and buttons.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { isDataFileSession } from '../../shared/data-files/is-data-file-session'
import type { CommandId } from '../../shared/keymap/command-id'
import { engineCaps } from '../../shared/engines/engine-caps'
import { showsSession } from '../store/slices/connection-slice'
import { useSession } from '../store/use-session'
import { commandFacts } from './command-facts'

export function commandAvailable(
  id: CommandId,
  engine: ConnectionEngine | undefined,
  connected: boolean,
): boolean {
  const { needs, writes, ownSession } = commandFacts[id]
  const { activeConfig, pooling } = useSession.getState()
  if (writes && activeConfig?.readOnly) return false
  if (ownSession && pooling === 'transaction') return false
  if (needs === 'nothing') return true
  if (!connected) return false
  if (needs === 'connection') return true
  if (needs === 'redis') return engine === 'redis'
  if (needs === 'dataFiles') return activeConfig !== null && isDataFileSession(activeConfig)
  return engine !== undefined && engineCaps(engine)[needs]
}

/** The engine of the connection that the window shows; undefined without one. */
export function engineOf(): ConnectionEngine | undefined {
  const session = useSession.getState()
  return showsSession(session) ? (session.activeConfig?.engine ?? 'postgres') : undefined
}
