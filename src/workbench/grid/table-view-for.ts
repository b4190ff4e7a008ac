// What a table tab shows in place of its rows, by view and engine.

import type { ComponentType } from 'react'
import { engineCaps } from '../../shared/engines/engine-caps'
import type { TabViewMode } from '../store/session/workbench-tab'
import { lazyNamed } from '../ui/lazy-named'

const TableDefinitionView = lazyNamed(
  () => import('../structure/table-definition-view'),
  'TableDefinitionView',
)

const TableStructureView = lazyNamed(
  () => import('../structure/editor/table-structure-view'),
  'TableStructureView',
)

const SimpleStructureView = lazyNamed(
  () => import('../structure/simple-structure-view'),
  'SimpleStructureView',
)

/** Returns the view to show; undefined for the rows themselves, and for a view that the engine does not have. */
export function tableViewFor(mode: TabViewMode, engine?: string): ComponentType | undefined {
  if (mode === 'structure') {
    return engineCaps(engine).structureEditor ? TableStructureView : SimpleStructureView
  }
  return mode === 'definition' ? TableDefinitionView : undefined
}
