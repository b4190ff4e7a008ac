// The coding-agent programs that can answer chats: which one is asked about, and whether it is ready.

import { z } from 'zod'

export const AiCliProvider = z.enum(['codex', 'claude-code'])
export type AiCliProvider = z.infer<typeof AiCliProvider>

export const AGENT_NAMES: Readonly<Record<AiCliProvider, string>> = {
  codex: 'Codex',
  'claude-code': 'Claude Code',
}

export const AiCliStatusRequest = z.object({ provider: AiCliProvider })
export type AiCliStatusRequest = z.infer<typeof AiCliStatusRequest>

export const AiCliChoosePathRequest = z.object({
  provider: AiCliProvider,
  reset: z.boolean().optional(), // forget the chosen program
})
export type AiCliChoosePathRequest = z.infer<typeof AiCliChoosePathRequest>

export interface AgentCliStatus {
  readonly provider: AiCliProvider
  readonly installed: boolean
  readonly version?: string
  readonly signedIn: boolean
  readonly plan?: string
  readonly path?: string
  readonly error?: string
  readonly unreachable?: boolean // installed, but did not answer; it may still be signed in
}
