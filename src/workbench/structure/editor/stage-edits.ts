import {
  NO_EDITS,
  structureEditCount,
  type StructureEdits,
} from '../../store/structure/structure-edits'
import { patchTabById } from '../../store/tabs/patch-tab'
import { useSession } from '../../store/use-session'
import { patchStructureTab, structureTab, type ApplyState } from './structure-tabs'

export type EditChange = (edits: StructureEdits) => StructureEdits

/** Changes the staged edits of a tab, and keeps the tab, which the next table could otherwise replace. */
export function stageEdits(tabId: string, change: EditChange): void {
  const edits = change(stagedEdits(tabId) ?? NO_EDITS)
  const structureEdits = structureEditCount(edits) > 0 ? edits : undefined
  patchTabById(useSession.setState, tabId, { structureEdits, preview: false })
  const { apply } = structureTab(tabId)
  if (apply && apply.state !== 'running') showFailure(tabId, apply)
}

export function discardStructureEdits(tabId: string): void {
  stageEdits(tabId, () => NO_EDITS)
}

/** Shows what became of applying the staged edits. Once nothing is staged, there is nothing to show. */
export function showFailure(tabId: string, failure: ApplyState): void {
  patchStructureTab(tabId, { apply: stagedEdits(tabId) && failure })
}

function stagedEdits(tabId: string): StructureEdits | undefined {
  return useSession.getState().tabs.find(({ id }) => id === tabId)?.structureEdits
}
