// Places of the left sidebar that other subjects fill when their modules load. What has no entry here is
// not offered.

import type { ComponentType } from 'react'

export interface SidebarSlots {
  /** In place of the tree for engines without tables. Wrap both in `lazyNamed`. */
  RedisSidebar?: ComponentType
  OpenSearchSidebar?: ComponentType
  /** At the end of the column, whatever stands above it. */
  WorkspaceSection?: ComponentType
  /** The notes that the assistant keeps about a saved connection. */
  openMemory?: (connectionId: string, name: string) => void
  structureDialogs?: StructureDialogs
}

export interface StructureDialogs {
  openCreateTable(schema: string): void
  openCreateView(schema: string): void
  openImport(schema: string, table: string | null): void // null: into a new table
}

export const sidebarSlots: SidebarSlots = {}
