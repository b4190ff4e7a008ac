// What fills the window.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'

export interface UiSlice {
  canvasMode: CanvasMode
  currentSchema: string | null
  entityFilter: ReadonlySet<EntityKind>
  rightPanelMode: RightPanelMode | null // null hides the rail
  editMode: boolean // rows of table tabs may be edited
  dialogOpen: boolean // the connection editor, which may wait below the settings or the history
  dialogPrefill: ConnectionConfig | null
  dialogNonce: number // raised at each opening, which resets the form
  canvasModeBeforeConnections: CanvasMode
  paletteOpen: boolean
  deleteConfirmConnectionId: string | null

  openDialog(prefill?: ConnectionConfig): void
  closeDialog(): void
  setCanvasMode(mode: CanvasMode): void
  /** Goes back from a screen that fills the window to the one before it. */
  closePage(): void
  setPaletteOpen(open: boolean): void
  togglePalette(): void
  toggleEditMode(): void
  requestDeleteConnection(id: string | null): void
  setRightPanelMode(mode: RightPanelMode | null): void
  setCurrentSchema(schema: string | null): void
  toggleEntityFilter(kind: EntityKind): void
  toggleEditor(): void
  setEditorExpanded(expanded: boolean): void
}

export type CanvasMode = 'database' | 'connections' | 'history' | 'settings' | 'monitor'

export type RightPanelMode = 'details' | 'ai' | 'query' | 'role' | 'rls'

export type EntityKind =
  | 'table'
  | 'view'
  | 'matview'
  | 'foreign'
  | 'partitioned'
  | 'function'
  | 'procedure'
  | 'sequence'
  | 'type'
  | 'extension'
