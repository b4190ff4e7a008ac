// Are the rows that the grid has drawn still those of its tab? An answer may be there already and not drawn yet. The same
// place is another row then.

import type { QueryResult } from '../../shared/results/query-result'
import { samePlaces } from '../store/tables/same-places'
import { useSession } from '../store/use-session'

export function isStillShown(tabId: string, result: QueryResult): boolean {
  const tab = useSession.getState().tabs.find(({ id }) => id === tabId)
  return samePlaces(tab?.queryResult, result)
}
