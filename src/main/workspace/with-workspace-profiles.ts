import type { Vault } from '../store/store'
import type { WorkspaceService } from './workspace-service'

/**
 * The vault as whoever connects by an id sees it: the profiles of the open workspace are there beside the saved
 * connections. One of a workspace that is not open throws.
 */
export function withWorkspaceProfiles(
  vault: Vault,
  workspace: Pick<WorkspaceService, 'connectConfig'>,
): Vault {
  return {
    ...vault,
    getFullConnection: (id) => workspace.connectConfig(id) ?? vault.getFullConnection(id),
  }
}
