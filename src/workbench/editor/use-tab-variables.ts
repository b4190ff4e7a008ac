import { useDeferredValue, useMemo } from 'react'
import { listVariables } from '../variables/find-variables'
import { useActiveTabSelect } from '../store/use-active-tab'
import { useSession } from '../store/use-session'

/** The variables in the text of the shown tab. A long text is searched once typing pauses. */
export function useTabVariables(): readonly string[] {
  const sql = useActiveTabSelect((tab) => (tab?.kind === 'sql' ? tab.sql : ''))
  const engine = useSession((session) => session.activeConfig?.engine)
  const searched = useDeferredValue(sql)
  return useMemo(() => listVariables(searched, engine), [searched, engine])
}
