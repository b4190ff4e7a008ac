import { reloadTableTab } from '../store/tables/load-table-tab'
import { patchTabById } from '../store/tabs/patch-tab'
import { useSession } from '../store/use-session'
import type { TabPatch, WorkbenchTab } from '../store/tabs/workbench-tab'

/** Shows the first rows of the new order. A table is sorted by the server, other results where they are. */
export function changeSort(
  { id, kind }: Pick<WorkbenchTab, 'id' | 'kind'>,
  change: TabPatch,
): void {
  const { setState, getState } = useSession
  patchTabById(setState, id, { ...change, page: 0 })
  if (kind === 'table') void reloadTableTab(setState, getState, id)
}
