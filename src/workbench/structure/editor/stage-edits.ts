import {
  NO_EDITS,
  structureEditCount,
  type StructureEdits,
} from '../../store/structure/structure-edits'
import { patchTabById } from '../../store/tabs/patch-tab'
import { useSession } from '../../store/use-session'
import { patchStructureTab, structureTab, type ApplyState } from './structure-tabs'

export type EditChange = (edits: StructureEdits) => StructureEdits

/** Whatever is staged also keeps the tab, which the next table may otherwise take. */
export function stageEdits(tabId: string, change: EditChange): void {
  const edits = change(stagedEdits(tabId) ?? NO_EDITS)
  const structureEdits = structureEditCount(edits) > 0 ? edits : undefined
  patchTabById(useSession.setState, tabId, { structureEdits, preview: false })
  const { apply } = structureTab(tabId)
  if (apply && apply.state !== 'running') showFailure(tabId, apply)
}

export function discardEdits(tabId: string): void {
  stageEdits(tabId, () => NO_EDITS)
}

/** A failure concerns what is staged. Once nothing is, there is nothing to mend. */
export function showFailure(tabId: string, failure: ApplyState): void {
  patchStructureTab(tabId, { apply: stagedEdits(tabId) && failure })
}

function stagedEdits(tabId: string): StructureEdits | undefined {
  return useSession.getState().tabs.find(({ id }) => id === tabId)?.structureEdits
}
