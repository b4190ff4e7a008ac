// The id under which a profile of a team workspace is connected. It never equals the id of a saved connection.

export interface WorkspaceProfileId {
  readonly workspaceId: string
  readonly profileId: string
}

const FORM = /^ws:([0-9a-f]{12}):([A-Za-z0-9][A-Za-z0-9._-]{0,63})$/

export function parseWorkspaceConnectionId(id: string): WorkspaceProfileId | undefined {
  const [, workspaceId, profileId] = FORM.exec(id) ?? []
  return workspaceId && profileId ? { workspaceId, profileId } : undefined
}

export function workspaceConnectionId(workspaceId: string, profileId: string): string {
  return `ws:${workspaceId}:${profileId}`
}
