// What may a chat see and do? Whoever starts it decides, and the guards decide anew before every step,
// since the user can connect elsewhere or withdraw a permission while the model still writes.

import type { SettingsShape } from '../../../shared/settings/settings-shape'
import type { AgentActionOptions, ChatGuard } from '../actions/run-agent-action'
import type { AgentChoices } from '../agents/agent-run'
import type { MemoryOptions } from '../memory/memory-options'

export interface AiChatOptions extends AgentActionOptions {
  readonly provider: SettingsShape['aiProvider']
  readonly localUrl: string
  readonly localModel: string
  /** The address that tells OpenRouter which application is asking. */
  readonly projectPage?: string | undefined
  readonly cli?: AiCliOptions | undefined // for the coding agents only
  readonly allowSchema: boolean
  readonly allowChanges: boolean // the connection can be written to
  readonly allowRowData: boolean
  /** Read anew before every round. */
  readonly memory?: MemoryOptions['memory'] | undefined
  /** Asked before and after every read of data: why its rows must not reach the model. */
  readonly toolGuard?: ChatGuard | undefined
}

export interface AiCliOptions {
  /** Called once the chat can be cancelled, since it may first have to ask the program what it can do. */
  readonly choices: () => Promise<AgentChoices>
  readonly binaryOverride: string // the program that the user chose, or nothing
  readonly userData: string
  readonly appVersion: string
}
