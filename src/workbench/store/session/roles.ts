// The role of the session, and those that the user may take.

export interface RolesSlice {
  activeRole: string | null // null for the login role
  roleError: string | null
  availableRoles: readonly string[]

  loadAvailableRoles(): Promise<void>
  setActiveRole(role: string | null): Promise<void>
}
