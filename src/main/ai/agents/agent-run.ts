// What a coding agent gets for one answer, and how the answer ends.

import type { LaunchCommand } from './process/launch-command'
import type { WorkingTime } from './process/working-time'

export interface AgentChoices {
  readonly model: string // empty for the agent's own default
  readonly effort?: string | undefined
  readonly serviceTier?: string | undefined // Codex only
}

export interface AgentRun extends AgentChoices {
  readonly launch: LaunchCommand
  readonly folder: string // for files that live as long as the run
  readonly emptyFolder: string // to work in
  readonly system: string
  readonly prompt: string
  readonly images: readonly PromptImage[]
  readonly tools: ToolAccess | undefined
  readonly onDelta: (text: string) => void
  readonly signal: AbortSignal
  readonly workingTime: WorkingTime
  readonly appVersion: string
}

export interface PromptImage {
  readonly mediaType: string
  readonly data: string // Base64
  readonly url: string // the same as a data address
}

/** Where the agent finds the tools of its chat, under the name `TOOL_SERVER`. */
export interface ToolAccess {
  readonly url: string
  readonly token: string
  readonly names: readonly string[]
}

export type AgentOutcome =
  | { readonly state: 'done' }
  | { readonly state: 'cancelled' }
  | { readonly state: 'failed'; readonly message: string } // for the user

export const TOOL_SERVER = 'ketrel_chat'

/** A tool may wait for the user. Left alone, the agents give up after one and five minutes. */
export const TOOL_TIMEOUT_SECONDS = 3_600

export function failed(message: string): AgentOutcome {
  return { state: 'failed', message }
}
