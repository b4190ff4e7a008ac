// Is this still the database that a change was made up for? A dialog stays open while the connection is
// switched, for instance by a link, and its change must not run on the next one.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { connectionLabel } from '../store/presentation/connection-label'
import { sameTarget } from '../../shared/recovery/same-target'
import { useSession } from '../store/use-session'

/** Undefined while the change may run. `connection` was open when it was made up. */
export function refusalElsewhere(connection: ConnectionConfig | null): string | undefined {
  const { activeConfig, connectionState, settings } = useSession.getState()
  // The application would keep the change until that connection is open, and run it there.
  if (connectionState === 'connecting') {
    return 'Another connection is being opened, so this was not sent.'
  }
  if (isSameDatabase(connection, activeConfig)) return undefined
  const name = connection
    ? connectionLabel(settings.presentationMode, connection)
    : 'another connection'
  return `This was made for ${name}. Open that connection again to run it there.`
}

/**
 * Whether both lead to the same database. The id alone does not say so: the connection may have been edited
 * since.
 */
function isSameDatabase(one: ConnectionConfig | null, other: ConnectionConfig | null): boolean {
  return one === other || (!!one && !!other && one.id === other.id && sameTarget(one, other))
}
