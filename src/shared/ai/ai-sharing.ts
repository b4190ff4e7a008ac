// What may be sent to a model about a database? The page asks so that it can tell the
// user, the application so that it can enforce it.

import type { SettingsShape } from '../settings/settings-shape'

type RowDataChoices = SettingsShape['connectionAiRowData']

/** Whether rows may be sent: only when the user has allowed it for this connection. */
export function isAiRowDataAllowed(
  connectionId: string | null | undefined,
  choices: RowDataChoices,
): boolean {
  return Boolean(connectionId) && choices?.[connectionId!] === true
}

/**
 * Whether the names of tables and columns, and what the user is looking at, may be sent. For a
 * production connection the user must also have allowed rows.
 */
export function isAiSchemaAllowed(
  connectionId: string | null | undefined,
  {
    aiSendSchema,
    connectionTags,
    connectionAiRowData,
  }: Pick<SettingsShape, 'aiSendSchema' | 'connectionTags' | 'connectionAiRowData'>,
): boolean {
  if (!connectionId || aiSendSchema === false) return false
  if (connectionTags[connectionId] !== 'prod') return true
  return isAiRowDataAllowed(connectionId, connectionAiRowData)
}
