// Describes what is sent with the next message, and which connection and tab the user is looking at.

import { useMemo } from 'react'
import { isAiRowDataAllowed, isAiSchemaAllowed } from '../../shared/ai/ai-sharing'
import { formatMemoryForPrompt, isMemoryEnabled } from '../../shared/ai/memory-prompt'
import { isSqlEngine } from '../../shared/engines/engine-caps'
import { useActiveConnectionLabel } from '../store/presentation/connection-label'
import { describeAiSends } from '../store/ai/describe-ai-sends'
import { useMemory } from '../store/ai/memory/use-memory'
import { hasTabContext } from '../store/ai/tab-context'
import { activeTab } from '../store/tabs/patch-tab'
import { useSession } from '../store/use-session'

/**
 * Takes the number of attached images, and reads the rest from the session and the memory notes.
 * The selector builds a string, so a session change that leaves the wording the same causes no new
 * render.
 */
export function useSends(images: number): string {
  const notes = useSentNotes()
  return useSession((session) => {
    const { settings, activeConfig, schema } = session
    const tab = activeTab(session)
    return describeAiSends({
      settings,
      images,
      sql: isSqlEngine(activeConfig?.engine ?? 'postgres'),
      schemaAllowed: isAiSchemaAllowed(activeConfig?.id, settings),
      tableCount: schema?.tables.length ?? 0,
      hasContext: tab !== undefined && hasTabContext(tab),
      rowData: isAiRowDataAllowed(activeConfig?.id, settings.connectionAiRowData),
      memory: notes,
    })
  })
}

/**
 * Counts the notes that fit into the prompt, which can be fewer than are stored. The result is 0
 * when memory is off for the connection or there are no notes.
 */
function useSentNotes(): number {
  const connectionId = useSession((session) => session.activeConfig?.id)
  const isOn = useSession((session) => isMemoryEnabled(connectionId, session.settings))
  const notes = useMemory((memory) => memory.notes.get(connectionId ?? ''))
  // Formatting runs again just when the notes or the switch change, not on each render of the
  // composer.
  return useMemo(() => (isOn && notes ? formatMemoryForPrompt(notes).included : 0), [isOn, notes])
}

/** Such as "Shop · public.orders". */
export function useShownContext(): string {
  // A SQL tab adds its title, as in "Shop · Query 1", and a table tab adds schema and table. Any
  // other tab, a SQL tab on an engine without SQL, or no tab at all leaves the connection name
  // alone.
  const connection = useActiveConnectionLabel()
  return useSession((session) => {
    const name = connection ?? 'Not connected'
    // The empty object stands in when no tab is active, so the fields are undefined and both
    // checks below fail.
    const { kind, title, tableSchema, tableName } = activeTab(session) ?? {}
    const speaksSql = isSqlEngine(session.activeConfig?.engine ?? 'postgres')
    if (kind === 'sql' && speaksSql) return `${name} · ${title}`
    return kind === 'table' && tableName ? `${name} · ${tableSchema}.${tableName}` : name
  })
}
