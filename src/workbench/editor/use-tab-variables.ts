import { useDeferredValue, useMemo } from 'react'
import { listVariables } from '../store/variables/find-variables'
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import { useSession } from '../store/use-session'

const SHORT_TEXT = 50_000 // characters

/**
 * Returns the variables in the text of the shown tab. A long text is only searched when typing pauses. A
 * short one is searched at once, since a late answer would replace the field in which the user has begun to
 * type.
 */
export function useTabVariables(): readonly string[] {
  const sql = useActiveTabSelect((tab) => (tab?.kind === 'sql' ? tab.sql : ''))
  const engine = useSession((session) => session.activeConfig?.engine)
  const deferred = useDeferredValue(sql)
  const searched = sql.length <= SHORT_TEXT ? sql : deferred
  return useMemo(() => listVariables(searched, engine), [searched, engine])
}
