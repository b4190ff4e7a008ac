// Hands a whole chat to a coding agent on this computer, which calls back for every tool.

import type { AiEvent } from '../../../shared/ai/ai-event'
import type { AiMessage } from '../../../shared/ai/chat'
import { contentText } from '../../../shared/ai/chat'
import type { AiCliProvider } from '../../../shared/ai/cli-agents'
import type { FunctionTool } from '../tools/tool-catalog'
import type { AgentChoices } from '../agents/agent-run'
import type { AiCliOptions } from './chat-options'
import type { ChatRun } from './chat-run'
import { executeToolCall } from './execute-tool-call'
import { prepareChat } from './prepare-chat'
import type { ToolCall } from './read-answer'

export interface CliChat extends Omit<AiCliOptions, 'choices'>, AgentChoices {
  readonly provider: AiCliProvider
  readonly requestId: string
  readonly send: (event: AiEvent) => void
  readonly system: string
  readonly history: readonly AiMessage[] // with the system message
  readonly tools: readonly FunctionTool[]
  readonly maxRounds: number
  readonly executeCall: (call: ToolCall, signal: AbortSignal) => Promise<string>
  readonly signal: AbortSignal
}

/** Sends the events itself, the last one included, and resolves when the turn is over. */
export type RunCliChat = (chat: CliChat) => Promise<void>

let runCliChat: RunCliChat | undefined

/** Sets the function that runs the agents' programs. Called once at start. */
export function setCliChatRunner(run: RunCliChat): void {
  runCliChat = run
}

export async function pumpCli(
  chat: ChatRun,
  provider: AiCliProvider,
  { choices, ...program }: AiCliOptions,
) {
  if (!runCliChat) throw new Error('Ketrel cannot talk to coding agents yet.')
  const { req, options, signal, send } = chat
  const chosen = await choices()
  if (signal.aborted) return
  const plan = prepareChat(req, options)
  const history = plan.build(plan.readMemory())
  const [first] = history
  await runCliChat({
    ...program,
    ...chosen,
    provider,
    requestId: req.requestId,
    send,
    system: first?.role === 'system' ? contentText(first.content) : '',
    history,
    tools: plan.tools,
    maxRounds: plan.maxRounds,
    executeCall: (call, signal) => executeToolCall(call, { ...chat, signal }),
    signal,
  })
}
