import { parseWorkspaceConnectionId } from '../../shared/workspace/workspace-connection-id'
import { useSession } from '../store/use-session'
import { connectProfile } from '../store/workspace/connect-profile'
import { useWorkspace } from '../store/workspace/use-workspace'

/**
 * Opens a new session on the open connection. One made of data files is not saved, so it cannot be found by
 * its id.
 */
export async function openFreshSession(): Promise<void> {
  const { activeConfig, savedConnections, connect, connectSaved } = useSession.getState()
  if (!activeConfig) return
  const { id } = activeConfig
  const profile = parseWorkspaceConnectionId(id)
  if (savedConnections.some((saved) => saved.id === id)) await connectSaved(id)
  else if (profile && profile.workspaceId === useWorkspace.getState().snapshot?.id) {
    await connectProfile(profile.profileId) // with the settings that the shared file has by now
  } else await connect(activeConfig)
}
