// Connects one of the workspace's connections. Its password belongs to the user alone: the application keeps it
// and adds it, whatever record the page sends.

import { errorText } from '../../../shared/errors/error-text'
import type { WorkspaceProfileView } from '../../../shared/workspace/workspace-files'
import { ipc } from '../../base/ipc'
import { useSession } from '../use-session'
import { followProfileTag } from './profile-tags'
import { ask, refreshWorkspace, tellWorkspace, useWorkspace } from './use-workspace'

export async function connectProfile(profileId: string): Promise<void> {
  const profile = useWorkspace.getState().snapshot?.profiles.find(({ id }) => id === profileId)
  if (!profile) return
  if (profile.error !== undefined) tellWorkspace(`${profile.name}: ${profile.error}`)
  else await connect(profile)
}

/** An empty password says that the connection needs none. */
export async function connectWithPassword(
  profile: WorkspaceProfileView,
  password: string,
): Promise<void> {
  ask(null)
  try {
    await ipc.workspace.setPassword(profile.id, password)
  } catch (error) {
    tellWorkspace(`${profile.name}: ${errorText(error)}`)
    return
  }
  await connect(profile)
  await refreshWorkspace()
}

async function connect(profile: WorkspaceProfileView): Promise<void> {
  try {
    const { config, needsPassword } = await ipc.workspace.profileConfig(profile.id)
    const { snapshot } = useWorkspace.getState()
    if (!snapshot) return
    if (needsPassword) return ask({ kind: 'password', profile, wasRejected: false })
    await followProfileTag(snapshot, config.id)
    await useSession.getState().connect(config)
    const { connectionState, connectionDiagnosis, tried } = useSession.getState()
    const wasRejected =
      connectionState === 'error' &&
      tried?.id === config.id &&
      connectionDiagnosis?.field === 'password'
    // Asks again, or the stored password would be tried for ever.
    if (wasRejected) ask({ kind: 'password', profile, wasRejected })
  } catch (error) {
    tellWorkspace(`${profile.name}: ${errorText(error)}`)
  }
}
