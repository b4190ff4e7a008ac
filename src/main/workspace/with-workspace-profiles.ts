import type { Vault } from '../store/store'
import type { WorkspaceService } from './workspace-service'

/**
 * Adds the profiles of the open workspace to the saved connections, for everything that looks a connection up by
 * its id. The id of a profile whose workspace is not open throws.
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
