// Which connection does a restart for an update open again?

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import type { UpdateLaunchInfo } from '../../../shared/updates/update-status'
import { parseWorkspaceConnectionId } from '../../../shared/workspace/workspace-connection-id'

export type ResumePlan =
  | { readonly kind: 'saved'; readonly id: string; readonly name: string }
  | { readonly kind: 'workspace'; readonly connectionId: string; readonly profileId: string }

/** Undefined when there is none, or none that can still be opened. */
export function planResume(
  info: Pick<UpdateLaunchInfo, 'resume' | 'connectionId'> | undefined,
  savedConnections: readonly ConnectionConfig[],
  profileIds: readonly string[], // the connection ids of the open workspace's profiles
): ResumePlan | undefined {
  if (!info?.resume || !info.connectionId) return undefined
  const { connectionId } = info
  const saved = savedConnections.find(({ id }) => id === connectionId)
  if (saved) return { kind: 'saved', id: saved.id, name: saved.name }
  // The whole id: another workspace may have a profile of that name.
  const profileId = parseWorkspaceConnectionId(connectionId)?.profileId
  if (profileId === undefined || !profileIds.includes(connectionId)) return undefined
  return { kind: 'workspace', connectionId, profileId }
}
