// Where the parts of the grid that are built on their own take their places. What has no entry here is not
// drawn, and its keys are left to the window. The buttons in cells have theirs in `useCellButton`, masking in
// `useGridMasking`.

import type { ComponentType } from 'react'
import { engineCaps } from '../../shared/engines/engine-caps'
import { BulkEditing } from './bulk-edits/bulk-editing'
import { CellEditing } from './cells/cell-editing'
import { EditBars } from './cells/edit-bars'
import { ForeignKeyLinks } from './foreign-keys/foreign-key-links'
import { ColumnHeaderMenu } from './menus/column-header-menu'
import { GridContextMenu } from './menus/grid-context-menu'
import { Inspection } from './inspection/inspection'
import type { TabViewMode } from '../store/tabs/workbench-tab'
import { lazyNamed } from '../ui/lazy-named'
import type { GridModel } from './grid-model'
import type { PlacedColumn } from './visible-columns'

export interface ColumnMenuProps {
  readonly grid: GridModel
  readonly column: PlacedColumn
  readonly onFit: () => void
}

export interface GridSlots {
  /** Shown in place of the rows of a table tab; `tableViewFor` says which of them an engine has. */
  readonly views: Partial<Record<'definition' | 'structure' | 'structureEditor', ComponentType>>
  /** Below the error of a SQL run. */
  readonly FixWithAi?: ComponentType<{ tabId: string; sql: string; error: string }>
  /** At the right end of a header; a click on it must not go on to the header, which sorts. */
  readonly ColumnMenu: ComponentType<ColumnMenuProps>
  /** Mounted once beside the rows: menus, dialogs, notes. They answer the keys with `useGridCommand`. */
  readonly beside: readonly ComponentType<{ grid: GridModel }>[]
  /** Mounted once among the rows, and scrolled with them: a cell lies at its column's `left` and its row × 24. */
  readonly among: readonly ComponentType<{ grid: GridModel }>[]
}

export const gridSlots: GridSlots = {
  views: {
    definition: lazyNamed(
      () => import('../structure/table-definition-view'),
      'TableDefinitionView',
    ),
    structure: lazyNamed(() => import('../structure/simple-structure-view'), 'SimpleStructureView'),
  },
  ColumnMenu: ColumnHeaderMenu,
  beside: [EditBars, BulkEditing, GridContextMenu, Inspection],
  among: [CellEditing, ForeignKeyLinks],
}

/** Undefined for the rows themselves, and for a view that there is not. */
export function tableViewFor(mode: TabViewMode, engine?: string): ComponentType | undefined {
  const { views } = gridSlots
  if (mode === 'structure') {
    return engineCaps(engine).structureEditor ? views.structureEditor : views.structure
  }
  return mode === 'definition' ? views.definition : undefined
}
