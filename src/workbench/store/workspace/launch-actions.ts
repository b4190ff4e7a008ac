// What a link, the command line or a second start asks of the page. Nothing from outside connects to anything
// that the user has not saved: at most it fills in the connection form.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import type {
  ChosenFiles,
  ConnectionPrefill,
  LaunchAction,
} from '../../../shared/workspace/launch-action'
import { useStructureDialogs } from '../structure/use-structure-dialogs'
import { freshId } from '../session/workbench-tab'
import { useSession } from '../use-session'
import { useWorkbench } from '../use-workbench'
import { openLinkedForm } from './open-linked-form'
import { loadWorkspace, showOpened, tellWorkspace } from './use-workspace'

type ImportAction = Extract<LaunchAction, { kind: 'import' }>

let pendingImport: ImportAction | null = null // until its connection is open

export async function handleLaunch(action: Exclude<LaunchAction, ChosenFiles>): Promise<void> {
  switch (action.kind) {
    case 'error':
      return tellWorkspace(action.message)
    case 'workspace':
      await loadWorkspace()
      return showOpened()
    case 'connect':
      leaveNotebook()
      return openPrefilledForm(action.prefill)
    case 'import':
      leaveNotebook()
      pendingImport = action
      await openTarget(action.into)
      return openPendingImport()
  }
}

/** Closes the notebook, which would hide what opens. Nothing in it is lost. */
function leaveNotebook(): void {
  const { overlay, setOverlay } = useWorkbench.getState()
  if (overlay === 'notebook') setOverlay(null)
}

/** Opens the connection form with these values. Nothing is saved or connected before the user does so there. */
export function openPrefilledForm(prefill: ConnectionPrefill): void {
  openLinkedForm({ ...prefill, id: freshId() })
}

async function openTarget(target: ConnectionPrefill): Promise<void> {
  const { connectionState, activeConfig, savedConnections, connectSaved } = useSession.getState()
  if (connectionState === 'connected' && activeConfig && sameEndpoint(activeConfig, target)) return
  const saved = savedConnections.find((connection) => sameEndpoint(connection, target))
  if (saved) await connectSaved(saved.id)
  else openPrefilledForm(target)
}

function openPendingImport(): void {
  const { connectionState, activeConfig, schema, currentSchema } = useSession.getState()
  if (!pendingImport || connectionState !== 'connected' || !activeConfig || !schema) return
  const { file, into, table, schema: wanted = currentSchema ?? 'public' } = pendingImport
  if (!sameEndpoint(activeConfig, into)) return
  pendingImport = null
  const isThere = schema.tables.some(({ name, schema }) => name === table && schema === wanted)
  useStructureDialogs.getState().open({
    kind: 'import',
    schema: wanted,
    file,
    ...(isThere ? { table } : { table: null, newName: table }),
  })
}

// A waiting import opens as soon as its connection is open, also when the user has connected by hand.
useSession.subscribe(({ schema, connectionState }, previous) => {
  if (schema !== previous.schema || connectionState !== previous.connectionState)
    openPendingImport()
})

type Endpoint = Pick<ConnectionConfig, 'engine' | 'host' | 'port' | 'database' | 'user'>

export function sameEndpoint(one: Endpoint, other: Endpoint): boolean {
  return (
    one.engine === other.engine &&
    one.host.toLowerCase() === other.host.toLowerCase() &&
    one.port === other.port &&
    one.database === other.database &&
    one.user === other.user
  )
}
