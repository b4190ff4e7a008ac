// What of a database may leave for a model? The page asks to tell the user, the application to keep to it.

import type { SettingsShape } from '../settings/settings-shape'

type RowDataChoices = SettingsShape['connectionAiRowData']

/** Only where the user has said so for this connection. */
export function isAiRowDataAllowed(
  connectionId: string | null | undefined,
  choices: RowDataChoices,
): boolean {
  return Boolean(connectionId) && choices?.[connectionId!] === true
}

/** Names of tables and columns, and what the user is looking at. Production needs the consent to rows. */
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
