// Says why a command that was chosen does nothing now. The application menu is the same for every connection, so it
// offers also what an engine doesn't have.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { ENGINES } from '../../shared/engines/engine-facts'
import type { CommandId } from '../../shared/keymap/command-id'
import { useSession } from '../store/use-session'
import { useUpdateToasts } from '../store/use-update-toasts'
import { commandAvailable, engineOf } from './command-available'
import { commandFacts } from './command-facts'

const SHOWN_MS = 8_000

export function tellWhyNot(id: CommandId): void {
  const engine = engineOf()
  if (commandAvailable(id, engine, engine !== undefined)) return // it has nothing to do
  const { writes, ownSession } = commandFacts[id]
  const { activeConfig, pooling } = useSession.getState()
  if (engine === undefined) tell('Connect first', 'This works on a database.')
  else if (writes && activeConfig?.readOnly)
    tell('Read-only', 'This connection is not allowed to write.')
  else if (ownSession && pooling === 'transaction')
    tell('Not when pooled', 'Connect to the server itself, without the pooler.')
  else tell(`Not on ${ENGINES[engine].label}`, otherWay(id, engine))
}

function otherWay(id: CommandId, engine: ConnectionEngine): string {
  const isExport = id === 'exportCsv' || id === 'exportJson'
  return isExport && engine === 'opensearch'
    ? 'Copy its rows as CSV at the lower right of the result.'
    : 'This works with other databases only.'
}

export function tellNothingToExport(): void {
  tell('Nothing to export', 'Run a query or open a table first.')
}

/** In a narrow window, the top bar has room for a title of 17 letters. */
function tell(title: string, detail: string): void {
  const { push } = useUpdateToasts.getState()
  push({ id: 'command-refused', tone: 'warn', title, detail, actions: [] }, SHOWN_MS)
}
