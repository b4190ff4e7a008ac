import { reloadTableTab } from '../store/tables/load-table-tab'
import { patchTabById } from '../store/tabs/patch-tab'
import { useSession } from '../store/use-session'
import type { TabPatch, WorkbenchTab } from '../store/session/workbench-tab'

/** Changes the order of the rows and goes to the first page. The server sorts a table, the grid any other result. */
export function changeSort(
  { id, kind }: Pick<WorkbenchTab, 'id' | 'kind'>,
  change: TabPatch,
): void {
  const { setState, getState } = useSession
  patchTabById(setState, id, { ...change, page: 0 })
  if (kind === 'table') void reloadTableTab(setState, getState, id)
}
