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
  if (engine === undefined) tell('Connect to a database first')
  else if (writes && activeConfig?.readOnly) tell('This connection is read-only')
  else if (ownSession && pooling === 'transaction') tell('Connect without the pooler to do this')
  else tell(`Not available with ${ENGINES[engine].label}`, otherWay(id, engine))
}

function otherWay(id: CommandId, engine: ConnectionEngine): string | undefined {
  const isExport = id === 'exportCsv' || id === 'exportJson'
  return isExport && engine === 'opensearch'
    ? 'Copy its rows as CSV at the lower right of the result.'
    : undefined
}

export function tellNothingToExport(): void {
  tell('There is no result to export', 'Run a query or open a table first.')
}

function tell(title: string, detail?: string): void {
  const { push } = useUpdateToasts.getState()
  push({ id: 'command-refused', tone: 'warn', title, detail, actions: [] }, SHOWN_MS)
}
