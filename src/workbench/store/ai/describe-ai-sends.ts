// Says in one line what the next question sends to the model, and where to. The user always has this line in sight.

import { AGENT_NAMES } from '../../../shared/ai/cli-agents'
import { AI_SCHEMA_MAX_TABLES } from '../../../shared/ai/schema-for-ai'
import { plural } from '../../../shared/plural'
import type { SettingsShape } from '../../../shared/settings/settings-shape'
import { chosenModelId } from './chosen-model'

export interface AiSends {
  readonly settings: SettingsShape
  readonly sql: boolean // the connection speaks SQL
  readonly schemaAllowed: boolean
  readonly tableCount: number
  readonly hasContext: boolean // the open tab says something
  readonly rowData: boolean
  readonly images: number
  readonly memory: number // notes
}

export function describeAiSends(sends: AiSends): string {
  const { settings, sql, schemaAllowed, hasContext, rowData, images, memory } = sends
  const parts = [
    providerLine(settings),
    sql ? `Schema: ${schemaPart(sends)}` : `Overview: ${schemaAllowed ? 'sent' : 'off'}`,
    sql && `Current tab: ${schemaAllowed && hasContext ? 'sent' : 'off'}`,
    `Row data: ${rowData ? 'capped samples' : 'off'}`,
    images > 0 && `Images: ${images}`,
    memory > 0 && `Memory: ${memory} ${plural(memory, 'note')}`,
  ]
  return parts.filter(Boolean).join(' · ')
}

function schemaPart({ schemaAllowed, tableCount }: AiSends): string {
  const tables = Math.min(tableCount, AI_SCHEMA_MAX_TABLES)
  return schemaAllowed && tables > 0 ? `${tables} ${plural(tables, 'table')}` : 'off'
}

/** Such as "OpenRouter · anthropic/claude-sonnet-5.5". */
export function providerLine(settings: SettingsShape): string {
  const { aiProvider } = settings
  const model = chosenModelId(settings)
  switch (aiProvider) {
    case 'codex':
    case 'claude-code':
      return `${AGENT_NAMES[aiProvider]} · ${model || 'default model'}`
    case 'local':
      return `Local · ${model || 'no model set'}`
    case 'openrouter':
      return `OpenRouter · ${model}`
  }
}
